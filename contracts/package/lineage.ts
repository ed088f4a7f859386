// An app's lineage: `dna_id` names the app across all versions and forks, `variant_id` one line of
// development. Editing a variant that was made on another device forks it.
import { isRecord, isText } from '../records.ts';

export interface LineageMeta {
  dna_id?: string;
  variant_id?: string;
  forked_from?: { variant_id: string; package_hash?: string };
  package_hash?: string;
}

/** The variants that were generated on this device. */
interface LocalVariants {
  has(variantId: string): boolean;
  add(variantId: string): unknown;
}

export function isVariantId(value: unknown): value is string {
  return isText(value) && value.length <= 128;
}

/** A copy of the meta with the missing ids generated. */
export function withLineageIds<Meta extends LineageMeta>(meta: Meta, local: LocalVariants) {
  return {
    ...meta,
    dna_id: meta.dna_id || crypto.randomUUID(),
    variant_id: meta.variant_id || newVariant(local),
  };
}

/** The meta to store before an edit: the given one if its variant is local, else a fork. */
export function withLocalVariant<Meta extends LineageMeta>(meta: Meta, local: LocalVariants): Meta {
  const { variant_id, package_hash } = meta;
  if (!variant_id) return withLineageIds(meta, local);
  if (local.has(variant_id)) return meta;
  const forked_from = { variant_id, ...(package_hash && { package_hash }) };
  return { ...meta, variant_id: newVariant(local), forked_from };
}

/** A manifest holds its lineage in `package_meta` or in `meta`. */
export function lineageOf(manifest: Record<string, unknown>): LineageMeta {
  const { package_meta, meta } = manifest;
  const stored = { ...(isRecord(meta) && meta), ...(isRecord(package_meta) && package_meta) };
  const { dna_id, variant_id, forked_from, package_hash } = stored;
  return {
    ...(isText(dna_id) && { dna_id }),
    ...(isText(variant_id) && { variant_id }),
    ...(isText(package_hash) && { package_hash }),
    ...(isRecord(forked_from) && { forked_from: forked_from as LineageMeta['forked_from'] }),
  };
}

function newVariant(local: LocalVariants): string {
  const variantId = crypto.randomUUID();
  local.add(variantId);
  return variantId;
}
