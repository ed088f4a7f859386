// The lineage ids in installed apps' manifests, and the registry of variants made on this device.
import { join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { atomicWrite } from '@kivostrell/node-kit/atomic-write';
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
import { getUserDataDir } from '../core/paths.ts';
import { readStateFile } from '../core/state-file.ts';
import { writeJsonStore } from './json-store.ts';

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
  writeJsonStore(getUserDataDir(), STORE_FILE, { version: 1, variants: [...known, variantId] });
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
    meta: { ...(isRecord(meta) && meta), ...lineage },
    // Readers prefer `package_meta`, so it must not keep the old ids.
    ...(isRecord(package_meta) && { package_meta: { ...package_meta, ...lineage } }),
  };
  return { relativePath: name, content: `${JSON.stringify(updated, null, 2)}\n` };
}

function readLocalVariants(): string[] {
  const variants = readStateFile(join(getUserDataDir(), STORE_FILE), isRecord)?.variants;
  return Array.isArray(variants) ? variants.filter(isVariantId) : [];
}
