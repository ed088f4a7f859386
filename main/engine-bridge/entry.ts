import { setSystemProxyOverride } from '@kivostrell/kivoagent/model/proxy';
import type { ApprovalStore } from '../app-access/ports.ts';
import type { Disposer } from '../core/shutdown.ts';
import { registerOnFirstUse } from '../ipc/registry.ts';
import { notifyAppManifestChanged } from './domain-seeds.ts';
import { disposeKivoAgent, getKivoAgentEngine } from './engine-bridge.ts';
import { getKivoAgentMemoryDir } from './engine-folders.ts';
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

export const fileApprovals: ApprovalStore = {
  list: async (appId) =>
    (await openGrants()).list(appId).map((subject) => {
      return { id: subject, kind: 'file', appId, subject };
    }),
  withdraw: async (appId, id) => (await openGrants()).withdraw(appId, id),
};

/** Without an engine, only the lasting ones exist. */
async function openGrants() {
  const engine = getKivoAgentEngine();
  if (engine) return engine.grants;
  const { Grants } = await import('@kivostrell/kivoagent/run/grants');
  return new Grants(getKivoAgentMemoryDir());
}

export const removeUnnamedUploads = async () =>
  (await import('./uploads/unnamed-uploads.ts')).removeUnnamedUploads();

export function takeDomainSeed(appId: string, seed: Record<string, unknown>): unknown {
  return notifyAppManifestChanged(getKivoAgentEngine(), appId, seed);
}
