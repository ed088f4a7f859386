import { useEffect } from 'react';
import { generateShellThemeVars } from '../contracts/theme/shell/index.ts';
import { startShell } from './boot.ts';
import { desktopAPI } from './desktop-api.ts';
import { DesktopLayout } from './desktop-shell/DesktopLayout.tsx';
import { ErrorBoundary } from './desktop-shell/ErrorBoundary.tsx';
import { InlineConfirmHost } from './desktop-shell/tool-consent/InlineConfirmHost.tsx';
import { useUIStore } from './store/ui/ui-store.ts';

export function App() {
  const theme = useUIStore((state) => state.theme);
  const locale = useUIStore((state) => state.locale);
  useEffect(startShell, []);
  useEffect(() => {
    // Screen readers and the window's own dialogs use this language.
    document.documentElement.lang = locale === 'zh' ? 'zh-CN' : 'en';
  }, [locale]);
  useEffect(() => {
    const mode = theme.isDark ? 'dark' : 'light';
    desktopAPI()?.setWindowTheme?.(mode);
    desktopAPI()?.appWindowSetTheme?.(mode);
  }, [theme]);
  return (
    <>
      <style>{generateShellThemeVars(theme)}</style>
      <DesktopLayout />
      <ErrorBoundary label="ToolConsent">
        <InlineConfirmHost />
      </ErrorBoundary>
    </>
  );
}
