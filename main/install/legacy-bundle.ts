// The single-file JSON format of older versions. Its app keeps its bare id, and is not validated.
import type { InstallResult, StagedPackage } from '../../contracts/install/records.ts';
import type { LegacyBundle } from '../../contracts/ipc/package-transfer.ts';
import { toFolderSafeAppId } from '../../contracts/package/app-id.ts';
import { lineageOf } from '../../contracts/package/lineage.ts';
import { isRecord, isText } from '../../contracts/records.ts';
import type { InstallHooks } from './hooks.ts';
import { describePackage, readAnyManifest } from './package-record.ts';
import { describeIncoming, findInstalledApp, type Incoming } from './same-id.ts';
import { rebrand, writeTextFiles } from './staging.ts';
import { type InstallPolicy, installStaged } from './transaction.ts';

/** Never throws. */
export const installLegacyBundle = (
  bundle: LegacyBundle,
  policy: InstallPolicy,
  hooks: InstallHooks,
): Promise<InstallResult> =>
  installStaged(policy, hooks, async (createFolder) => {
    const id = policy.origin === 'preset' ? bundle.manifest.id : identify(bundle).appId;
    return stage(bundle, id, await createFolder());
  });

/** What the package is compared by with the installed apps. */
export function identify({ manifest, meta }: Pick<LegacyBundle, 'manifest' | 'meta'>): Incoming {
  // An app that older versions installed keeps its id.
  const appId = findInstalledApp(manifest.id) ? manifest.id : toFolderSafeAppId(manifest.id);
  return describeIncoming(appId, manifest, lineageOf({ meta }).dna_id);
}

async function stage(bundle: LegacyBundle, id: string, stagingDir: string): Promise<StagedPackage> {
  const named = { ...bundle, manifest: { ...bundle.manifest, id } };
  await writeTextFiles(layOutFiles(named), stagingDir);
  await rebrand(stagingDir);
  const manifest = readAnyManifest(stagingDir) ?? {};
  const texts = { name: plainText(manifest.name), description: plainText(manifest.description) };
  return describePackage(id, { ...manifest, ...texts }, stagingDir);
}

function layOutFiles({ html, manifest, meta, dna, setup, session }: LegacyBundle) {
  const records = {
    'kivo.json': { manifest, meta },
    'dna.json': dna,
    'setup.json': setup,
    'session.json': session,
  };
  const present = Object.entries(records).filter(([, record]) => isRecord(record));
  return {
    'index.html': html,
    ...Object.fromEntries(present.map(([name, record]) => [name, JSON.stringify(record, null, 2)])),
  };
}

/** Legacy manifests hold their texts by locale. */
function plainText(text: unknown): unknown {
  return isRecord(text) ? Object.values(text).find(isText) : text;
}
