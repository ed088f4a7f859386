import { isRecord, ownValue } from '../records.ts';
import { type CustomSharedLib, validateCustomSharedLib } from './custom-library.ts';
import { SHARED_LIBRARY_REGISTRY, type SharedLibraryEntry } from './registry.ts';

const MAX_SHARED_LIBS = 20;
const MAX_SHARED_LIBS_TOTAL_KB = 50_000;

interface SharedLibValidation {
  valid: boolean;
  resolved: SharedLibraryEntry[];
  custom: CustomSharedLib[];
  /** Strings that are not registry ids. */
  unknown: string[];
  /** One line per invalid custom library. */
  errors: string[];
  totalSizeKb: number;
  requiresDownload: boolean;
  requiresUserApproval: boolean;
}

/** Classifies a manifest's `shared_libs`; only the first occurrence of an id counts. */
export function validateSharedLibs(sharedLibs: unknown): SharedLibValidation {
  if (!Array.isArray(sharedLibs)) return refused([]);
  if (sharedLibs.length > MAX_SHARED_LIBS) {
    return refused([`Max ${MAX_SHARED_LIBS} shared libs per app, got ${sharedLibs.length}`]);
  }
  const resolved: SharedLibraryEntry[] = [];
  const custom: CustomSharedLib[] = [];
  const unknown: string[] = [];
  const errors: string[] = [];
  const seen = new Set<unknown>();
  for (const lib of sharedLibs) {
    const id = isRecord(lib) ? lib.id : lib;
    const isNamed = isRecord(lib) ? Boolean(id) : typeof id === 'string';
    if (!isNamed || seen.has(id)) continue;
    seen.add(id);
    const entry = ownValue(SHARED_LIBRARY_REGISTRY, String(id));
    if (entry) {
      resolved.push(entry);
    } else if (isRecord(lib)) {
      const problem = validateCustomSharedLib(lib);
      if (problem) errors.push(`${id}: ${problem}`);
      else custom.push(lib as unknown as CustomSharedLib);
    } else {
      unknown.push(String(id));
    }
  }
  const totalSizeKb = [...resolved, ...custom].reduce((sum, { sizeKb = 0 }) => sum + sizeKb, 0);
  return {
    valid: unknown.length === 0 && errors.length === 0 && totalSizeKb <= MAX_SHARED_LIBS_TOTAL_KB,
    resolved,
    custom,
    unknown,
    errors,
    totalSizeKb,
    requiresDownload: custom.length > 0 || resolved.some(({ tier }) => tier === 'curated'),
    requiresUserApproval: custom.length > 0,
  };
}

function refused(errors: string[]): SharedLibValidation {
  return {
    valid: false,
    resolved: [],
    custom: [],
    unknown: [],
    errors,
    totalSizeKb: 0,
    requiresDownload: false,
    requiresUserApproval: false,
  };
}
