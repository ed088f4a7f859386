import { Dialog, IconButton, TabPanel, Tabs } from '@kivostrell/ui';
import { Smartphone, X } from 'lucide-react';
import { type DevicePanelView, useDeviceStore } from '../../store/device-store.ts';
import { useT } from '../../store/translate.ts';
import { DeviceList } from './DeviceList.tsx';
import { PairingCode } from './PairingCode.tsx';

export function MobileDevicePanel() {
  const t = useT();
  const store = useDeviceStore();
  const showTab = (view: DevicePanelView) => {
    store.setPanelView(view);
    if (view === 'qr' && !store.pendingAuth && !store.authorizing) void store.requestAuthorize();
  };
  return (
    <Dialog
      open
      className="max-h-[80vh] w-105"
      closeLabel={t('shell.close')}
      onClose={store.closePanel}
      title={
        <span className="flex items-center gap-2">
          <Smartphone />
          {t('mobile.title')}
        </span>
      }
    >
      <Tabs
        look="underline"
        label={t('mobile.title')}
        value={store.panelView}
        onChange={showTab}
        tabs={[
          { value: 'list', label: t('mobile.list') },
          { value: 'qr', label: t('mobile.add') },
        ]}
      >
        {store.error && (
          <div role="alert" className="mt-3 flex items-center justify-between text-danger-text">
            {store.error}
            <IconButton icon={X} label={t('mobile.dismiss')} onClick={store.clearError} />
          </div>
        )}
        <TabPanel value="list">
          <DeviceList />
        </TabPanel>
        <TabPanel value="qr">
          <PairingCode />
        </TabPanel>
      </Tabs>
    </Dialog>
  );
}
