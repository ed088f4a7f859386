// Users publish their own apps, and those of others only after changing them.
import { join } from 'node:path';
import type { UpdateSource } from '../../contracts/install/update-state.ts';
import { NOT_OWN_APP } from '../../contracts/marketplace/records.ts';
import { messageOf } from '../../contracts/message-of.ts';
import type { LineageMeta } from '../../contracts/package/lineage.ts';
import { ownValue } from '../../contracts/records.ts';
import { differsFromItsPackage } from '../app-branch/release-record.ts';
import { CLI_REV_FILENAME, getAppContainerDir, sanitizeAppId } from '../app-home/app-paths.ts';
import { isLocalVariant, readLineage } from '../app-index/lineage.ts';
import { readTextIfThere } from '../core/read-text.ts';
import { hasManifest, resolveAppDirForOutbound } from './outbound.ts';
import { marketplacePorts } from './ports.ts';
import { getPublishRecords } from './publish-records.ts';

/** `edited`: somebody else's app that the user has changed, and whose lineage does not say so yet. */
type Authorship = 'own' | 'edited' | 'foreign';

const LEGACY_APP = 'app has no manifest.json (V1 legacy JSON app — V2 export not supported)';

export async function canPublish(appId: string) {
  try {
    const isLegacy = !hasManifest(resolveAppDirForOutbound(appId));
    if (isLegacy) return { ok: true, can_publish: false, reason: LEGACY_APP };
    return (await findAuthorship(appId)) === 'foreign'
      ? { ok: true, can_publish: false, reason: NOT_OWN_APP }
      : { ok: true, can_publish: true };
  } catch (error) {
    return { ok: false, can_publish: false, reason: messageOf(error) };
  }
}

export async function findAuthorship(appId: string): Promise<Authorship> {
  const folder = resolveAppDirForOutbound(appId);
  const source = marketplacePorts.subscriptions.read(sanitizeAppId(appId))?.update_source;
  const wasPublished = ownValue(getPublishRecords(), appId) !== undefined;
  if (canPublishLocalApp(readLineage(folder), source, wasPublished)) return 'own';
  const isEdited =
    (await hasLocalEditRevision(folder, getAppContainerDir(appId))) ||
    (await differsFromItsPackage(folder));
  return isEdited ? 'edited' : 'foreign';
}

function canPublishLocalApp(
  { variant_id, forked_from }: LineageMeta,
  source: UpdateSource | undefined,
  wasPublished: boolean,
): boolean {
  const isLocal = variant_id !== undefined && isLocalVariant(variant_id);
  if (!source) return !variant_id || isLocal || forked_from !== undefined;
  // An install also gives a package without lineage a local variant, so that alone proves nothing.
  if (isLocal && wasPublished) return true;
  if (source.type !== 'marketplace') return isLocal && forked_from !== undefined;
  // The app may have come back from a friend, who has changed it.
  return isLocalVariant(source.variant_id) || forked_from?.variant_id === source.variant_id;
}

async function hasLocalEditRevision(...folders: string[]): Promise<boolean> {
  for (const folder of new Set(folders.filter(Boolean))) {
    const revision = Number(await readTextIfThere(join(folder, CLI_REV_FILENAME)));
    if (Number.isFinite(revision) && revision > 0) return true;
  }
  return false;
}
