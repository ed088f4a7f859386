import { lazy } from 'react';
import { DARK, generateShellThemeVars } from '../../../contracts/theme/shell/index.ts';

const layouts = {
  planc: lazy(() => import('./glass/DesktopLayoutV2.tsx')),
  midnight: lazy(() => import('./midnight/DesktopLayoutV3.tsx')),
  shadcn: lazy(() => import('./shadcn/DesktopLayoutShadcn.tsx')),
};

/** A layout's own bars stay dark in light mode; they are marked with `data-always-dark`. */
const alwaysDark = generateShellThemeVars(DARK).replace(':root', '[data-always-dark]');

export default function OtherLayout({ name }: { name: keyof typeof layouts }) {
  const Layout = layouts[name];
  return (
    <>
      <style>{alwaysDark}</style>
      <Layout />
    </>
  );
}
