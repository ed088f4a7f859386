import { useEffect } from 'react';
import { startShell } from './boot.ts';
import { desktopAPI } from './desktop-api.ts';
import { DesktopLayout } from './desktop-shell/DesktopLayout.tsx';
import { ErrorBoundary } from './desktop-shell/ErrorBoundary.tsx';
import { InlineConfirmHost } from './desktop-shell/tool-consent/InlineConfirmHost.tsx';
import { useUIStore } from './store/ui/ui-store.ts';

export function App() {
  const theme = useUIStore((state) => state.theme);
  useEffect(startShell, []);
  useEffect(() => {
    const mode = theme.isDark ? 'dark' : 'light';
    desktopAPI()?.setWindowTheme?.(mode);
    desktopAPI()?.appWindowSetTheme?.(mode);
  }, [theme]);
  return (
    <>
      <DesktopLayout />
      <ErrorBoundary label="ToolConsent">
        <InlineConfirmHost />
      </ErrorBoundary>
    </>
  );
}
