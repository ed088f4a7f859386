// Who owns a bot: the only user whose messages may run the agent.
import { replaceFileSync } from '@kivostrell/node-kit/atomic-write';
import { readJsonObject } from '@kivostrell/node-kit/json-file';
import type { LarkClient } from './lark-client.ts';
import { formatLarkError } from './lark-errors.ts';

const CACHE_MS = 30 * 24 * 60 * 60 * 1000;

type OwnerCache = Record<string, { openId: string; checkedAt: number } | undefined>;

/** The owner's open id. If the platform doesn't answer, an expired entry still counts. */
export async function getCachedAppOwner(
  client: LarkClient,
  appId: string,
  cacheFile: string,
): Promise<string | undefined> {
  const cached = readCache(cacheFile)[appId];
  // An entry from a clock that was ahead counts as expired.
  if (cached && Math.abs(Date.now() - cached.checkedAt) < CACHE_MS) return cached.openId;
  try {
    const { app } = await client.request<{
      app: { creator_id?: string; owner?: { owner_id?: string } };
    }>({
      method: 'GET',
      url: `/open-apis/application/v6/applications/${encodeURIComponent(appId)}`,
      params: { lang: 'zh_cn', user_id_type: 'open_id' },
    });
    // An app's owner can also be a company, whose id is no user's.
    const openId = [app?.owner?.owner_id, app?.creator_id].find((id) => id?.startsWith('ou_'));
    if (openId) rememberAppOwner(appId, openId, cacheFile);
    return openId;
  } catch (error) {
    console.warn('[feishu-bridge] owner lookup failed:', formatLarkError(error));
    return cached?.openId;
  }
}

export function rememberAppOwner(appId: string, openId: string, cacheFile: string): void {
  const cache = { ...readCache(cacheFile), [appId]: { openId, checkedAt: Date.now() } };
  try {
    replaceFileSync(cacheFile, JSON.stringify(cache));
  } catch (error) {
    console.warn('[feishu-bridge] the owner was not saved:', formatLarkError(error));
  }
}

const readCache = (file: string): OwnerCache => readJsonObject<OwnerCache>(file) ?? {};
