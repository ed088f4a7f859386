import { setSystemProxyOverride } from '@kivostrell/kivoagent/model/proxy';
import type { Disposer } from '../core/shutdown.ts';
import { registerOnFirstUse } from '../ipc/registry.ts';
import { notifyAppManifestChanged } from './domain-seeds.ts';
import { disposeKivoAgent, getKivoAgentEngine } from './engine-bridge.ts';
import { findSystemProxyResolver } from './system-proxy.ts';

export { rollBackInterruptedRuns } from './runs/writing-run.ts';

/** Registers the channels. The engine itself loads when the shell first starts it. */
export function start(): Disposer {
  // Not with the engine: the model setup, downloads and updates send requests before there is one.
  setSystemProxyOverride(findSystemProxyResolver());
  registerOnFirstUse(
    ['kivoagent', 'command-approval', 'kivostrell:image-sniff', 'kivostrell:image-to-base64'],
    async () => (await import('./engine-ipc.ts')).registerKivoAgentIPC(),
  );
  return disposeKivoAgent;
}

export const removeUnnamedUploads = async () =>
  (await import('./uploads/unnamed-uploads.ts')).removeUnnamedUploads();

export function takeDomainSeed(appId: string, seed: Record<string, unknown>): unknown {
  return notifyAppManifestChanged(getKivoAgentEngine(), appId, seed);
}
