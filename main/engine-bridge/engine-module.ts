// The engine's package, and the store that outlives each engine.
import { join } from 'node:path';
import type { PushStore } from '@kivostrell/kivoagent';
import { reportDamagedFile } from '../core/damage-reports.ts';
import { getKivoAgentWorkspaceDir } from './engine-folders.ts';

/** Loaded on first start, because the model libraries behind it are large. */
export async function getKivoAgentModule() {
  const module = await import('@kivostrell/kivoagent');
  module.onCorruptFile((file) => reportDamagedFile({ kind: 'set-aside', ...file }));
  return module;
}

let pushStore: PushStore | undefined;

/** Results of scheduled runs that are waiting for their apps; available after the first start. */
export const getPushStore = () => pushStore;

export async function ensurePushStore(): Promise<PushStore> {
  const { openPushStore } = await getKivoAgentModule();
  pushStore ??= openPushStore(join(getKivoAgentWorkspaceDir(), 'pushes.db'));
  return pushStore;
}
