import { lazy, Suspense } from 'react';
import { useDeviceStore } from '../../store/device-store.ts';

const MobileDevicePanel = lazy(async () => ({
  default: (await import('./MobileDevicePanel.tsx')).MobileDevicePanel,
}));

export function MobileDevicePanelHost() {
  const isOpen = useDeviceStore((state) => state.panelOpen);
  return <Suspense>{isOpen && <MobileDevicePanel />}</Suspense>;
}
