import type { Disposer } from '../core/shutdown.ts';
import { registerAppDataIPC } from './app-data-channels.ts';
import { notifyAppManifestChanged } from './domain-seeds.ts';
import { disposeKivoAgent, getKivoAgentEngine } from './engine-bridge.ts';
import { registerKivoAgentIPC } from './engine-ipc.ts';
import { cleanupKivoAgentUploads } from './uploads/uploads.ts';

export { rollBackInterruptedRuns } from './runs/writing-run.ts';

/** Registers the channels. The engine itself loads when the shell first starts it. */
export function start(): Disposer {
  registerKivoAgentIPC();
  registerAppDataIPC();
  return disposeKivoAgent;
}

export async function removeOldUploads(): Promise<void> {
  await cleanupKivoAgentUploads();
}

export function takeDomainSeed(appId: string, seed: Record<string, unknown>): unknown {
  return notifyAppManifestChanged(getKivoAgentEngine(), appId, seed);
}
