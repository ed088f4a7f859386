// Lineage ids of the packages that the shell holds. The list of local variants mirrors the main
// process's registry, so that these functions can stay synchronous.
import {
  isVariantId,
  type LineageMeta,
  withLineageIds,
  withLocalVariant,
} from '../../contracts/package/lineage.ts';
import { desktopAPI } from '../desktop-api.ts';
import { readPreference, writePreference } from './ui/preferences.ts';

const STORAGE_KEY = 'kivo:local-variant-ids';
export const MAX_LOCAL_VARIANTS = 5_000;

const NEW_META = { kivo_spec_version: '1.0.0' };
const localVariants = { has: isLocalVariant, add: registerLocalVariant };

/** A copy of the meta that has both ids. Existing ids stay, even foreign ones. */
export function ensureDnaIdentity<Meta extends object>(meta?: Meta & LineageMeta) {
  return withLineageIds({ ...(meta ?? NEW_META) } as Meta & LineageMeta, localVariants);
}

/** The meta to store before the user's edit is applied. */
export function forkVariantIfNeeded<Meta extends object>(meta?: Meta & LineageMeta) {
  return meta ? withLocalVariant(meta, localVariants) : ensureDnaIdentity<Meta>();
}

export function isLocalVariant(variantId: string): boolean {
  return readLocalVariants().includes(variantId);
}

function registerLocalVariant(variantId: string): void {
  const ids = [...new Set([...readLocalVariants(), variantId])];
  writePreference(STORAGE_KEY, JSON.stringify(ids.slice(-MAX_LOCAL_VARIANTS)));
  desktopAPI()?.variantRegister?.(variantId);
}

function readLocalVariants(): string[] {
  try {
    const stored: unknown = JSON.parse(readPreference(STORAGE_KEY) ?? '');
    return Array.isArray(stored) ? stored.filter(isVariantId).slice(0, MAX_LOCAL_VARIANTS) : [];
  } catch {
    return [];
  }
}
