// `kivo.json` holds either a bare manifest, or one under `manifest` with other fields next to it.
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { isRecord } from '../../contracts/records.ts';
import { resolveAppDir } from './app-paths.ts';

export const KIVO_JSON = 'kivo.json';

/** These lists are merged, never shrunk: the shell's manifest may predate the agent's additions. */
const MONOTONIC_ARRAY_FIELDS = ['capabilities'] as const;

type JsonRecord = Record<string, unknown>;

/**
 * The new content of `kivo.json`. Throws if the given text is not a JSON object. With `replaces` it
 * belongs to another package, which must not get the rights of the present one.
 */
export async function buildUpdatedKivoJsonPayload(
  appId: string,
  text: string,
  { replaces = false } = {},
): Promise<string> {
  const incoming: unknown = JSON.parse(text);
  if (!isRecord(incoming)) throw new Error('INVALID_MANIFEST: a manifest must be a JSON object');
  const present = replaces ? {} : await readPresent(appId);
  const manifest = { ...manifestOf(incoming) };
  for (const field of MONOTONIC_ARRAY_FIELDS) {
    const known = manifestOf(present)[field];
    if (!Array.isArray(known)) continue;
    const given = Array.isArray(manifest[field]) ? manifest[field] : [];
    manifest[field] = [...new Set([...known, ...given])];
  }
  const isWrapped = [present, incoming].some((record) => isRecord(record.manifest));
  const record = isWrapped
    ? { ...siblingFieldsOf(present), ...siblingFieldsOf(incoming), manifest }
    : manifest;
  return JSON.stringify(record, null, 2);
}

export function manifestOf(record: JsonRecord): JsonRecord {
  return isRecord(record.manifest) ? record.manifest : record;
}

/** The fields next to a wrapped manifest. */
function siblingFieldsOf(record: JsonRecord): JsonRecord {
  return isRecord(record.manifest) ? record : {};
}

async function readPresent(appId: string): Promise<JsonRecord> {
  try {
    const record = JSON.parse(await readFile(join(resolveAppDir(appId), KIVO_JSON), 'utf8'));
    return isRecord(record) ? record : {};
  } catch {
    return {};
  }
}
