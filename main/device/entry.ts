// Devices and the local network for apps. Nothing loads before an app's first device action.
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Bridge } from '@kivostrell/desktop-runtime/interface';
import type { ApprovalStore } from '../app-access/ports.ts';
import type { CreateViewCompanion } from '../app-views/companion.ts';
import { lazy } from '../core/lazy.ts';
import { getUserDataDir } from '../core/paths.ts';
import type { Disposer } from '../core/shutdown.ts';
import { installDeviceApis } from './page/device-apis.ts';

export const deviceBroker = lazy(() => import('./broker.ts'));

export const start = (): Disposer => () => deviceBroker.current?.closeAllHandles();

export const buildDeviceApis = (): Bridge => ({
  source: '',
  pageSource: `(${installDeviceApis})()`,
});

export const createViewCompanion: CreateViewCompanion = ({ appId }) => ({
  isBusy: () => deviceBroker.current?.hasOpenHandles(appId) ?? false,
  dispose: () => deviceBroker.current?.unregisterApp(appId),
});

/** Looks before the keys are loaded, so that any other app never raises the keychain prompt. */
async function hasGrants(appId: string): Promise<boolean> {
  const read = (name: string) => readFile(join(getUserDataDir(), name), 'utf8').catch(() => '');
  const texts = await Promise.all(['device-grants.json', 'tofu-certs.json'].map(read));
  return texts.join().includes(JSON.stringify(appId));
}

export const deviceApprovals: ApprovalStore = {
  list: async (appId) =>
    (await hasGrants(appId)) ? (await deviceBroker.load()).listApprovals(appId) : [],
  async withdraw(appId, id) {
    if (await hasGrants(appId)) await (await deviceBroker.load()).withdrawApproval(appId, id);
  },
};
