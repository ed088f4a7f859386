// The lineage ids in installed apps' manifests, and the registry of variants made on this device.
import { join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { atomicWrite, replaceFileSync } from '@kivostrell/node-kit/atomic-write';
import {
  RUNTIME_MANIFEST_FILENAMES,
  readJsonRecord,
} from '../../contracts/package/app-dir-reader.ts';
import {
  isVariantId,
  type LineageMeta,
  lineageOf,
  withLineageIds,
  withLocalVariant,
} from '../../contracts/package/lineage.ts';
import { isRecord } from '../../contracts/records.ts';
import { listAppIds, resolveAppDir, sanitizeAppId } from '../app-home/app-paths.ts';
import { getUserDataDir } from '../core/paths.ts';
import { readStateFile } from '../core/state-file.ts';
import { getDeletedAppTombstone } from './tombstones.ts';

const STORE_FILE = 'local-variants.json';
const localVariants = { has: isLocalVariant, add: registerLocalVariant };

interface ManifestWrite {
  relativePath: string;
  content: string;
}

export function isLocalVariant(variantId: string): boolean {
  return readLocalVariants().includes(variantId);
}

export function registerLocalVariant(variantId: unknown): void {
  const known = readLocalVariants();
  if (!isVariantId(variantId) || known.includes(variantId)) return;
  const content = JSON.stringify({ version: 1, variants: [...known, variantId] }, null, 2);
  replaceFileSync(join(getUserDataDir(), STORE_FILE), content, { flush: true });
}

/** Gives the app in this folder the lineage ids that it lacks, and returns its lineage. */
export async function ensureDnaIdentity(folder: string): Promise<LineageMeta> {
  const file = readLineageFile(folder);
  if (!file) throw new Error('NO_MANIFEST: the folder holds no app manifest');
  const stored = lineageOf(file.record);
  if (stored.dna_id && stored.variant_id) return stored;
  const lineage = completeLineage(stored);
  await writeLineage(folder, lineage);
  return lineage;
}

/**
 * Settles the lineage of the app with this id before it gets the files in the folder, and returns its
 * `dna_id`. What they don't say of it is that of the app that they replace, and new if there is none.
 */
export async function continueLineage(
  folder: string,
  appId: string,
  /** `before` is the branch copy as it was, if the files are in its place already. */
  { isOwnWork, before }: { isOwnWork: boolean; before?: string | undefined },
): Promise<string | undefined> {
  if (!readLineageFile(folder)) return undefined;
  const earlierCopies = [...copiesOf(appId), ...(before ? [before] : [])];
  // A package from elsewhere may also be the heir of a deleted app.
  const deleted = isOwnWork ? {} : { dna_id: getDeletedAppTombstone(appId)?.lineage };
  const known =
    earlierCopies
      .filter((copy) => copy !== folder)
      .map(readLineage)
      .find(({ dna_id }) => dna_id) ?? deleted;
  const written = readLineage(folder);
  const isKept = await mayKeep(appId, written, { known, isOwnWork });
  const lineage = completeLineage(isKept ? written : known);
  await writeLineage(folder, lineage);
  return lineage.dna_id;
}

const copiesOf = (appId: string) => [resolveAppDir(appId, 'main'), resolveAppDir(appId)];

async function mayKeep(
  appId: string,
  { dna_id, variant_id }: LineageMeta,
  { known, isOwnWork }: { known: LineageMeta; isOwnWork: boolean },
): Promise<boolean> {
  if (!dna_id) return false;
  if (dna_id === known.dna_id) return variant_id !== undefined;
  // The agents continue the app that they change, whatever ids they write.
  return !isOwnWork || !(known.dna_id || (await isOfAnother(appId, dna_id)));
}

/** An agent that takes another app as its model copies the ids with the manifest. */
async function isOfAnother(appId: string, dnaId: string): Promise<boolean> {
  const others = (await listAppIds()).filter((one) => one !== sanitizeAppId(appId));
  return others.flatMap(copiesOf).some((folder) => readLineage(folder).dna_id === dnaId);
}

/** For an app from before all apps had one. A merge replaces one copy by the other, so both get it. */
export async function ensureLineage(appId: string): Promise<void> {
  for (const folder of copiesOf(appId)) {
    if (!readLineage(folder).dna_id) await continueLineage(folder, appId, { isOwnWork: true });
  }
}

/** Gives an app that was changed on this device a variant of its own, unless it has one. */
export async function forkForeignVariant(appId: string): Promise<void> {
  const copies = copiesOf(appId).filter(readLineageFile);
  const stored = copies.map(readLineage).find(({ variant_id }) => variant_id);
  if (!stored?.variant_id || isLocalVariant(stored.variant_id)) return;
  const fork = withLocalVariant(stored, localVariants);
  for (const folder of copies) {
    if (readLineage(folder).variant_id === stored.variant_id) await writeLineage(folder, fork);
  }
}

/** The manifest's lineage. Older apps keep the two ids in `dna.json`. */
export function readLineage(folder: string): LineageMeta {
  const { dna_id, variant_id } = lineageOf({ meta: readJsonRecord(folder, 'dna.json') });
  const inManifest = lineageOf(readLineageFile(folder)?.record ?? {});
  return { ...(dna_id && { dna_id }), ...(variant_id && { variant_id }), ...inManifest };
}

/** Generates the missing ids. A new variant counts as made on this device. */
export const completeLineage = (stored: LineageMeta) => withLineageIds(stored, localVariants);

/** A new variant of this device that descends from the given one. */
export function forkLineage({ dna_id }: LineageMeta, parentVariantId: string) {
  return completeLineage({ dna_id, forked_from: { variant_id: parentVariantId } });
}

/** Does not touch a manifest that holds this lineage already. */
export async function writeLineage(folder: string, lineage: LineageMeta): Promise<void> {
  const file = readLineageFile(folder);
  if (!file) throw new Error('NO_MANIFEST: the folder holds no app manifest');
  if (isDeepStrictEqual(lineageOf(file.record), lineage)) return;
  const { relativePath, content } = rewrite(file, lineage);
  await atomicWrite(join(folder, relativePath), content);
}

/**
 * Forks a variant that was made on another device. The caller commits `manifestWrite` together
 * with the edit that causes the fork.
 */
export function buildForkManifestWrite(folder: string): {
  forkResult: { forked: boolean; variant_id?: string };
  manifestWrite?: ManifestWrite;
} {
  const file = readLineageFile(folder);
  const stored = file ? lineageOf(file.record) : {};
  if (!file || !stored.variant_id || isLocalVariant(stored.variant_id)) {
    return { forkResult: { forked: false } };
  }
  const fork = withLocalVariant(stored, localVariants);
  return {
    forkResult: { forked: true, variant_id: fork.variant_id },
    manifestWrite: rewrite(file, fork),
  };
}

interface LineageFile {
  name: string;
  /** The object that holds `meta`: the manifest, or the wrapper of a `kivo.json`. */
  record: Record<string, unknown>;
}

function readLineageFile(folder: string): LineageFile | undefined {
  for (const name of RUNTIME_MANIFEST_FILENAMES) {
    const record = readJsonRecord(folder, name);
    if (record && (record.schema_version === 2 || name === 'kivo.json')) return { name, record };
  }
  return undefined;
}

function rewrite({ name, record }: LineageFile, lineage: LineageMeta): ManifestWrite {
  const { meta, package_meta } = record;
  const updated = {
    ...record,
    meta: { ...withoutLineage(meta), ...lineage },
    // Readers prefer `package_meta`, so it must not keep the old ids.
    ...(isRecord(package_meta) && {
      package_meta: { ...withoutLineage(package_meta), ...lineage },
    }),
  };
  return { relativePath: name, content: `${JSON.stringify(updated, null, 2)}\n` };
}

function withoutLineage(meta: unknown): Record<string, unknown> {
  const { dna_id, variant_id, forked_from, package_hash, ...others } = isRecord(meta) ? meta : {};
  return others;
}

function readLocalVariants(): string[] {
  const variants = readStateFile(join(getUserDataDir(), STORE_FILE), isRecord)?.variants;
  return Array.isArray(variants) ? variants.filter(isVariantId) : [];
}
