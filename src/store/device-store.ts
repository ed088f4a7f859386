// The phones that are paired with this desktop. There is no transport to the relay yet: requests
// answer at once, and the `handle…` operations are where a transport delivers its results.
import { create } from 'zustand';
import { t } from './translate.ts';

interface MobileDevice {
  deviceId: string;
  deviceName: string;
  platform: 'ios' | 'android';
  appVersion: string;
  registeredAt: string;
  lastSeenAt: string;
  online: boolean;
}

export type DevicePanelView = 'list' | 'qr';

export interface PendingAuth {
  mobileToken: string;
  expiresAt: number;
  qrPayload: string;
}

interface DeviceStore {
  panelOpen: boolean;
  panelView: DevicePanelView;
  devices: MobileDevice[];
  loading: boolean;
  pendingAuth: PendingAuth | null;
  authorizing: boolean;
  error: string | null;
  revokingDeviceId: string | null;

  openPanel(): void;
  closePanel(): void;
  setPanelView(view: DevicePanelView): void;
  requestAuthorize(): Promise<void>;
  requestDeviceList(): Promise<void>;
  requestRevoke(deviceId: string): Promise<void>;
  clearPendingAuth(): void;
  clearError(): void;
  handleAuthorizeOk(grant: Omit<PendingAuth, 'qrPayload'>, pairingId: string): void;
  handleDeviceList(reply: { devices?: MobileDevice[] }): void;
  handleRevokeOk(reply: { deviceId: string }): void;
}

export const useDeviceStore = create<DeviceStore>((set, get) => ({
  panelOpen: false,
  panelView: 'list',
  devices: [],
  loading: false,
  pendingAuth: null,
  authorizing: false,
  error: null,
  revokingDeviceId: null,

  openPanel() {
    set({ panelOpen: true, error: null });
    void get().requestDeviceList();
  },
  closePanel: () => set({ panelOpen: false, pendingAuth: null, error: null }),
  setPanelView: (panelView) => set({ panelView, error: null }),
  requestAuthorize: async () => set({ authorizing: false, error: t('mobile.pairingUnavailable') }),
  requestDeviceList: async () => set({ loading: false, devices: [] }),
  requestRevoke: async () =>
    set({ revokingDeviceId: null, error: t('mobile.managementUnavailable') }),
  clearPendingAuth: () => set({ pendingAuth: null, authorizing: false }),
  clearError: () => set({ error: null }),
  handleAuthorizeOk({ mobileToken, expiresAt }, pairingId) {
    const relay = import.meta.env.VITE_MOBILE_RELAY_URL ?? '';
    const qrPayload = JSON.stringify({
      v: 1,
      type: 'mobile_link',
      pairingId,
      mobileToken,
      relay,
      exp: expiresAt,
    });
    set({
      authorizing: false,
      pendingAuth: { mobileToken, expiresAt, qrPayload },
      panelView: 'qr',
    });
  },
  handleDeviceList: ({ devices = [] }) => set({ devices, loading: false }),
  handleRevokeOk: ({ deviceId }) =>
    set({
      devices: get().devices.filter((one) => one.deviceId !== deviceId),
      revokingDeviceId: null,
    }),
}));
