import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { PORT_FILENAME } from '../../contracts/authoring/port-file.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { getFlags } from '../core/flags.ts';
import { lazy } from '../core/lazy.ts';
import { getUserDataDir } from '../core/paths.ts';
import { isQuitting } from '../core/quitting.ts';
import type { Disposer } from '../core/shutdown.ts';
import { resolveEnvModelConfig } from '../engine-bridge/model-route.ts';
import { handle } from '../ipc/registry.ts';

const launcher = lazy(async () => {
  const { AuthoringLauncher } = await import('./launcher.ts');
  // The environment's key may stand in a provider's own variable; the server knows only this one.
  const env = {
    ...process.env,
    // Windows names it "Path", which only `process.env` itself finds under this name too.
    PATH: process.env.PATH,
    KIVOSTRELL_MODEL_API_KEY: resolveEnvModelConfig()?.apiKey,
  };
  return new AuthoringLauncher({ userData: getUserDataDir(), env });
});

export function start(): Disposer {
  handle('sdk-iframe:ensure-started', async () => {
    if (!getFlags().KIVO_SDK_IFRAME_ENABLED) return { ok: false, error: 'SDK iframe is disabled' };
    try {
      const loaded = await launcher.load();
      // A server started now would miss the quit's stop signal.
      if (isQuitting()) return { ok: false, error: 'The desktop is quitting' };
      return { ok: true, ...(await loaded.start()) };
    } catch (error) {
      console.error('[main] SDK iframe ensure-started failed:', messageOf(error));
      throw error;
    }
  });
  handle('sdk-iframe:note-handoff', async (draftId) => {
    await (await import('./note-handoff.ts')).noteHandoff(draftId);
    return { ok: true };
  });
  return (trigger) => launcher.current?.stop(trigger);
}

/** A server that outlived a crash has to end with this desktop, even if nobody uses it. */
export async function adoptServer(): Promise<void> {
  if (!existsSync(join(getUserDataDir(), PORT_FILENAME))) return;
  const loaded = await launcher.load();
  await loaded.adopt();
  // The quit's stop signal came too early.
  if (isQuitting()) await loaded.stop('before-quit');
}

/** While this is true, closing the last window must not install a desktop update. */
export const isSdkIframeServerOwnedRunning = () => launcher.current?.isOwnedRunning ?? false;

export const removeAppRecords = async (appId: string) =>
  (await import('./remove-app-records.ts')).removeAppRecords(appId);
