// A JSON file that lists installed downloads and the apps that use each.
import { existsSync } from 'node:fs';
import { mkdir, readFile } from 'node:fs/promises';
import { dirname } from 'node:path';
import { atomicWrite } from '@kivostrell/node-kit/atomic-write';
import { z } from 'zod';
import { messageOf } from '../../../contracts/message-of.ts';
import { withFolderLock } from '../../app-home/container-lock.ts';
import { removeFolder } from './install-artifact.ts';
import { InstallError } from './install-error.ts';
import { parseList } from './parse-list.ts';

/** An install that no app uses is kept this long. */
export const GC_GRACE_MS = 7 * 24 * 60 * 60 * 1000;

interface Referenced {
  refs: string[];
  gc_eligible_at?: string | undefined;
}

interface RegistryFormat<Registry> {
  schema: z.ZodType<Registry>;
  empty: Registry;
  /** Begins the errors. */
  tag: string;
  /** Such as "Managed runtime registry". */
  title: string;
}

/** The value of a registry's `schema` field. */
export const schemaVersion = <V extends string | number>(expected: V) =>
  z.literal(expected, {
    error: ({ input }) =>
      `registry schema mismatch: expected ${expected}, got ${JSON.stringify(input)}. Manual migration required — do not auto-rewrite to avoid silent data loss.`,
  });

/** One load, change and save at a time. A damaged file is reported and never overwritten. */
export function updateRegistryFile<Registry, Result>(
  file: string,
  format: RegistryFormat<Registry>,
  change: (registry: Registry) => Result | Promise<Result>,
): Promise<Result> {
  return withFolderLock(file, async () => {
    const registry = existsSync(file) ? await load(file, format) : format.empty;
    const before = JSON.stringify(registry);
    const result = await change(registry);
    if (JSON.stringify(registry) !== before) {
      await mkdir(dirname(file), { recursive: true });
      await atomicWrite(file, `${JSON.stringify(registry, null, 2)}\n`);
    }
    return result;
  });
}

async function load<Registry>(file: string, format: RegistryFormat<Registry>): Promise<Registry> {
  const { schema, tag, title } = format;
  try {
    const text = await readFile(file, 'utf8').catch((error) => {
      throw new Error(`${tag} failed to read registry at ${file}: ${messageOf(error)}`);
    });
    const name = `registry file ${file}`;
    const malformedEntry = (key: PropertyKey) =>
      `registry entry ${JSON.stringify(key)} is malformed`;
    return parseList(text, { schema, tag, name, malformedEntry });
  } catch (error) {
    throw new InstallError('REGISTRY_CORRUPT', `${title} could not be loaded: ${messageOf(error)}`);
  }
}

/** Makes the app a user of `used` and of no other entry. Without `used` it releases them all. */
export function moveReference(entries: Referenced[], appId: string, used?: Referenced): void {
  for (const entry of entries) {
    if (entry.refs.includes(appId) === (entry === used)) continue;
    const others = entry.refs.filter((id) => id !== appId);
    entry.refs = entry === used ? [...others, appId].sort() : others;
    entry.gc_eligible_at = entry.refs.length === 0 ? new Date().toISOString() : undefined;
  }
}

/** Removes the folder of an entry whose grace period is over. True if the entry can go too. */
export async function removeIfUnused(
  entry: Referenced,
  folder: string,
  tag: string,
): Promise<boolean> {
  const unusedMs = Date.now() - Date.parse(entry.gc_eligible_at ?? '');
  if (entry.refs.length > 0 || !(unusedMs >= GC_GRACE_MS)) return false;
  try {
    await removeFolder(folder);
    return true;
  } catch (error) {
    const reason = messageOf(error);
    console.warn(`${tag} gc failed to rm ${folder}, leaving registry entry intact: ${reason}`);
    return false;
  }
}
