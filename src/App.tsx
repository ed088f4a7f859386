import { useEffect } from 'react';
import { startShell } from './boot.ts';
import { DesktopLayout } from './desktop-shell/DesktopLayout.tsx';
import { useUIStore } from './store/ui/ui-store.ts';
import { generateShellThemeVars } from './tokens/index.ts';

export function App() {
  const theme = useUIStore((state) => state.theme);
  useEffect(startShell, []);
  return (
    <>
      <style>{generateShellThemeVars(theme)}</style>
      <DesktopLayout />
    </>
  );
}
