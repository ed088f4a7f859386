// Installs the single-file JSON format of older versions. It keeps its bare id and is not validated.
import type { InstallResult } from '../../contracts/install/records.ts';
import { isRecord, isText } from '../../contracts/records.ts';
import { stopAppWork } from '../app-home/app-work.ts';
import { withContainerLock } from '../app-home/container-lock.ts';
import { attempt } from './failure.ts';
import { removeTree } from './file-tree.ts';
import type { InstallHooks } from './hooks.ts';
import { describePackage, readAnyManifest } from './package-record.ts';
import { placePackage, rollBack } from './placement.ts';
import { rebrand, writeTextFiles } from './staging.ts';
import { createStagingDir } from './work-folders.ts';

export interface LegacyBundle {
  appId: string;
  html: string;
  /** With the bundle's `meta` merged in. */
  manifest: Record<string, unknown>;
  dna?: unknown;
  setup?: unknown;
  session?: unknown;
}

/** Installs into the main copy; what the user has changed is kept. Never throws. */
export async function installLegacyBundle(
  bundle: LegacyBundle,
  hooks: InstallHooks,
): Promise<InstallResult> {
  const { appId } = bundle;
  let stagingDir: string | undefined;
  try {
    stagingDir = await createStagingDir();
    await writeTextFiles(layOutFiles(bundle), stagingDir);
    await rebrand(stagingDir);
    const manifest = readAnyManifest(stagingDir) ?? {};
    const texts = { name: plainText(manifest.name), description: plainText(manifest.description) };
    const pkg = describePackage(appId, { ...manifest, ...texts }, stagingDir);
    await stopAppWork(appId, 'install');
    return await withContainerLock(appId, () =>
      placePackage(
        pkg,
        { mode: 'main', release: { source: 'preset' } },
        hooks,
        async ({ loses }) => {
          if (loses) throw new Error('the app has changes of its user in both copies');
        },
      ),
    );
  } catch (error) {
    return await rollBack(error, hooks, appId);
  } finally {
    await attempt('removing the staging folder', () => stagingDir && removeTree(stagingDir));
  }
}

function layOutFiles({ html, manifest, dna, setup, session }: LegacyBundle) {
  const records = {
    'kivo.json': { manifest, meta: manifest.meta },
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
