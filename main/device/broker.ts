// Hands each device action to its adapter. The bridge has checked the capability and the payload.
import { DeviceError } from '../../contracts/app-bridge/device-result.ts';
import type { AppApproval } from '../../contracts/ipc/app-permissions.ts';
import { isText } from '../../contracts/records.ts';
import { appAccessPorts } from '../app-access/ports.ts';
import { deviceListHandlers, pageApiHandlers } from './adapters/attached-devices.ts';
import { bluetoothHandlers } from './adapters/bluetooth.ts';
import { mdnsHandlers } from './adapters/mdns.ts';
import { forgetPeers } from './adapters/peer-trust.ts';
import { phoneHandlers } from './adapters/phones.ts';
import { rtcHandlers } from './adapters/rtc.ts';
import { ssdpHandlers } from './adapters/ssdp.ts';
import { tcpHandlers } from './adapters/tcp.ts';
import { udpHandlers } from './adapters/udp.ts';
import type { DeviceCall } from './device-call.ts';
import { findGrantStore, getGrantStore } from './grant-store.ts';
import { closeAppHandles } from './handles.ts';
import { warmupKeys } from './keys.ts';
import { forgetRefusals } from './permission-prompt.ts';

export { closeAllHandles, hasOpenHandles } from './handles.ts';
export * as listenServers from './listen-servers.ts';

const handlers: Record<string, (payload: never, call: DeviceCall) => unknown> = {
  ...deviceListHandlers,
  ...pageApiHandlers,
  ...bluetoothHandlers,
  ...phoneHandlers,
  ...mdnsHandlers,
  ...ssdpHandlers,
  ...tcpHandlers,
  ...udpHandlers,
  ...rtcHandlers,
};

export async function unlockKeys(showUserDialog: boolean): Promise<void> {
  await warmupKeys({ showUserDialog }).catch((error: Error) => {
    throw new DeviceError(
      'INTERNAL',
      `Secure key store (keychain) unavailable: ${error.message || 'unknown'}`,
      {
        retryable: true,
        nextActions: [
          'In the keychain prompt, enter your Mac login password and click "Always Allow"',
          'If the prompt did not appear, unlock login keychain in Keychain Access and relaunch KivoStrell',
        ],
      },
    );
  });
}

export async function invokeDeviceAction(action: string, payload: unknown, call: DeviceCall) {
  const handler = handlers[action];
  if (!handler) throw new DeviceError('INVALID_ARGS', `Unknown device-broker action: ${action}`);
  return { ok: true as const, data: await handler(payload as never, call) };
}

export function unregisterApp(appId: string): void {
  closeAppHandles(appId);
  forgetRefusals(appId);
  findGrantStore()?.removeSessionGrants(appId);
}

/** Those that outlast the app's page. */
export async function listApprovals(appId: string): Promise<AppApproval[]> {
  await unlockKeys(true);
  return getGrantStore()
    .list(appId)
    .filter(({ mode }) => mode === 'always')
    .map(({ target, device_snapshot: { productName, displayName, name } = {} }) => ({
      id: target,
      kind: 'device',
      appId,
      subject: [productName, displayName, name].find(isText) || target,
    }));
}

/** Without an id, also forgets the peers that the app trusts: nothing is left to a later app. */
export async function withdrawApproval(appId: string, id?: string): Promise<void> {
  await unlockKeys(true);
  const isWithdrawn = getGrantStore().revoke(appId, id);
  if (id === undefined) forgetPeers(appId);
  // Until it is loaded anew, the page keeps what it has opened, and could open it again.
  if (isWithdrawn) appAccessPorts.reloadPages(appId);
}
