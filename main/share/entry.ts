import { messageOf } from '../../contracts/message-of.ts';
import type { Disposer } from '../core/shutdown.ts';
import { registerOnFirstUse } from '../ipc/registry.ts';
import type { ShareHost } from './boot.ts';
import type { HostOrReason } from './channels.ts';

let booting: Promise<HostOrReason> | undefined;

/** No port is opened and no relay is contacted until the shell first asks about sharing. */
export function start(): Disposer {
  registerOnFirstUse(['share'], async () => {
    booting ??= boot();
    const { registerShareIPC } = await import('./channels.ts');
    registerShareIPC(await booting);
  });
  return async () => (await findHost())?.dispose();
}

/** For an app that is being deleted. The share ends at once; the relay is told in the background. */
export async function revokeShares(appId: string): Promise<void> {
  void (await findHost())?.runtime.revokeApp(appId);
}

/** Where visitors keep data in common. */
export async function findShareLink(appId: string): Promise<string | undefined> {
  const shares = (await findHost())?.runtime.getRegistrations();
  return shares?.find((share) => share.appId === appId && share.shareMode !== 'readonly')?.link.wan;
}

async function findHost(): Promise<ShareHost | undefined> {
  const host = await booting;
  return typeof host === 'string' ? undefined : host;
}

async function boot(): Promise<HostOrReason> {
  try {
    const { isSharingDisabled, readShareConfigFromEnv } = await import('./config.ts');
    const config = readShareConfigFromEnv();
    if (config) return await (await import('./boot.ts')).bootShareHost(config);
    if (!isSharingDisabled()) return 'no-relay';
    console.log('[share-host] disabled by config');
    return 'disabled';
  } catch (error) {
    console.error('[share-host] boot failed:', messageOf(error));
    return 'failed';
  }
}
