// The single-file JSON format of older versions. Its app keeps its bare id, and is not validated.
import { BROWSER_KIVOAPP_IDS } from '../../contracts/browser/app-ids.ts';
import { MAIN_CHAT_APP_ID } from '../../contracts/engine/vocabulary.ts';
import type { InstallResult, StagedPackage } from '../../contracts/install/records.ts';
import type { LegacyBundle } from '../../contracts/ipc/package-transfer.ts';
import { toFolderSafeAppId } from '../../contracts/package/app-id.ts';
import { lineageOf } from '../../contracts/package/lineage.ts';
import { isRecord, isText } from '../../contracts/records.ts';
import type { InstallHooks } from './hooks.ts';
import { describePackage, readAnyManifest } from './package-record.ts';
import { findInstalledApp, type Incoming, idBeside } from './same-id.ts';
import { rebrand, writeTextFiles } from './staging.ts';
import { type InstallPolicy, installStaged } from './transaction.ts';

/**
 * The agent of the built-in Browser acts with the user's sign-ins, and the main chat's runs carry an
 * app id too. Only a package that ships with the program may have such an id.
 */
const reservedIds: readonly string[] = [...BROWSER_KIVOAPP_IDS, MAIN_CHAT_APP_ID];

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
  const lineage = lineageOf({ meta }).dna_id;
  // An app that older versions installed keeps its id.
  const appId = findInstalledApp(manifest.id) ? manifest.id : toFolderSafeAppId(manifest.id);
  const incoming = { appId, manifest, lineage };
  return reservedIds.includes(appId) ? { ...incoming, appId: idBeside(incoming) } : incoming;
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
