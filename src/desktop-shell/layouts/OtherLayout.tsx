import { lazy } from 'react';

const layouts = {
  planc: lazy(() => import('./glass/DesktopLayoutV2.tsx')),
  midnight: lazy(() => import('./midnight/DesktopLayoutV3.tsx')),
  shadcn: lazy(() => import('./shadcn/DesktopLayoutShadcn.tsx')),
};

export default function OtherLayout({ name }: { name: keyof typeof layouts }) {
  const Layout = layouts[name];
  return <Layout />;
}
