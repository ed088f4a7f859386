import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { ScannedAppEntry } from '../../../contracts/ipc/apps-index.ts';
import { isText, recordOf, textsOf } from '../../../contracts/records.ts';
import { getAppContainerDir } from '../../app-home/app-paths.ts';
import { getPersistentAppDbPath } from '../../host-services/app-databases.ts';
import { MAX_ITEMS_PER_SECTION, textOf } from './values.ts';

export const buildAppsSummary = (apps: readonly ScannedAppEntry[]) => ({
  totalCount: apps.length,
  items: apps.slice(0, MAX_ITEMS_PER_SECTION).map(describeApp),
});

function describeApp(entry: ScannedAppEntry) {
  const { appId: runtimeAppId, installedAt, updatedAt } = entry;
  const { manifest, meta } = entry.package;
  const appId = textOf(manifest.id) ?? runtimeAppId;
  const capabilities = textsOf(manifest.capabilities);
  const declares = (capability: string) => capabilities.includes(capability);
  return {
    appId,
    runtimeAppId,
    name: displayName(manifest.name) ?? appId,
    description: displayName(manifest.description) ?? '',
    version: textOf(manifest.version) ?? '',
    source: textOf(meta?.source) ?? (manifest.schema_version === 2 ? 'v2' : 'local'),
    capabilities,
    hasDb: declares('database') || existsSync(getPersistentAppDbPath(runtimeAppId)),
    hasStorage:
      declares('storage') || existsSync(join(getAppContainerDir(runtimeAppId), 'storage')),
    hasDomainSeed: declares('domain_seed') || Boolean(manifest.domain_seed),
    hasAppTools: declares('kivoagent_event') || declares('agent_push'),
    installedAt,
    updatedAt,
  };
}

function displayName(value: unknown): string | undefined {
  if (typeof value === 'string') return value;
  return ['zh-CN', 'zh', 'en'].map((locale) => recordOf(value)[locale]).find(isText);
}
