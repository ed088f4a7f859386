// The engine's package, and the store that outlives each engine.
import { join } from 'node:path';
import type { PushStore } from '@kivostrell/kivoagent';
import { getKivoAgentWorkspaceDir } from './engine-folders.ts';

/** Loaded on first start, because the model libraries behind it are large. */
export const getKivoAgentModule = () => import('@kivostrell/kivoagent');

let pushStore: PushStore | undefined;

/** Results of scheduled runs that are waiting for their apps; available after the first start. */
export const getPushStore = () => pushStore;

export async function ensurePushStore(): Promise<PushStore> {
  const { openPushStore } = await getKivoAgentModule();
  pushStore ??= openPushStore(join(getKivoAgentWorkspaceDir(), 'pushes.db'));
  return pushStore;
}
