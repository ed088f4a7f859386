// A JSON file that lists installed downloads and the apps that use each.
import { existsSync } from 'node:fs';
import { mkdir, readFile } from 'node:fs/promises';
import { dirname } from 'node:path';
import { atomicWrite } from '@kivostrell/node-kit/atomic-write';
import type { z } from 'zod';
import { messageOf } from '../../../contracts/message-of.ts';
import { withFolderLock } from '../../app-home/container-lock.ts';
import { removeFolder } from './install-artifact.ts';
import { InstallError } from './install-error.ts';

/** An install that no app uses is kept this long. */
export const GC_GRACE_MS = 7 * 24 * 60 * 60 * 1000;

interface Referenced {
  refs: string[];
  gc_eligible_at?: string | undefined;
}

/** One load, change and save at a time. A damaged file is reported and never overwritten. */
export function updateRegistryFile<Registry, Result>(
  file: string,
  { schema, empty }: { schema: z.ZodType<Registry>; empty: Registry },
  change: (registry: Registry) => Result | Promise<Result>,
): Promise<Result> {
  return withFolderLock(file, async () => {
    const registry = existsSync(file) ? await load(file, schema) : empty;
    const before = JSON.stringify(registry);
    const result = await change(registry);
    if (JSON.stringify(registry) !== before) {
      await mkdir(dirname(file), { recursive: true });
      await atomicWrite(file, `${JSON.stringify(registry, null, 2)}\n`);
    }
    return result;
  });
}

async function load<Registry>(file: string, schema: z.ZodType<Registry>): Promise<Registry> {
  try {
    return schema.parse(JSON.parse(await readFile(file, 'utf8')));
  } catch (error) {
    throw new InstallError('REGISTRY_CORRUPT', `${file} could not be loaded: ${messageOf(error)}`);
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
export async function removeIfUnused(entry: Referenced, folder: string): Promise<boolean> {
  const unusedMs = Date.now() - Date.parse(entry.gc_eligible_at ?? '');
  if (entry.refs.length > 0 || !(unusedMs >= GC_GRACE_MS)) return false;
  try {
    await removeFolder(folder);
    return true;
  } catch (error) {
    console.warn(`[host-process] could not remove ${folder}: ${messageOf(error)}`);
    return false;
  }
}
