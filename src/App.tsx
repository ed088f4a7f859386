import { useEffect } from 'react';
import { desktopAPI } from './desktop-api.ts';
import { WelcomePage } from './desktop-shell/WelcomePage.tsx';
import { useUIStore } from './store/ui/ui-store.ts';
import { generateShellThemeVars } from './tokens/index.ts';

export function App() {
  const theme = useUIStore((state) => state.theme);
  useEffect(() => {
    // Every start of the shell begins at 100 %.
    desktopAPI()
      ?.zoomInit?.(0)
      .catch(() => {});
  }, []);
  return (
    <>
      <style>{generateShellThemeVars(theme)}</style>
      <WelcomePage />
    </>
  );
}
