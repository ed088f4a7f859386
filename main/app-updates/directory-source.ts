import { readdir, readFile, stat } from 'node:fs/promises';
import { join } from 'node:path';
import type { RemoteAppManifest } from '../../contracts/install/update-state.ts';
import { isText, textOrUndefined } from '../../contracts/records.ts';
import { CHANGELOG_FILE, capChangelog } from './changelog.ts';
import { readManifests } from './manifests.ts';

export async function checkDirectoryForUpdate(folder: string): Promise<RemoteAppManifest> {
  await stat(folder).catch(() => {
    throw new Error(`source directory not found: ${folder}`);
  });
  const [raw] = readManifests(folder);
  if (!raw) throw new Error('no valid manifest in source directory');
  if (!isText(raw.version)) throw new Error('manifest in source directory has no version');
  return {
    version: raw.version,
    quarn_file: await resolveKivoFile(folder, raw.quarn_file),
    id: textOrUndefined(raw.id),
    changelog: await readFile(join(folder, CHANGELOG_FILE), 'utf8').then(
      capChangelog,
      () => undefined,
    ),
    raw,
  };
}

/** The declared file if the folder holds it, else the first package by name. */
export async function resolveKivoFile(folder: string, declared?: unknown): Promise<string> {
  const names = await readdir(folder).catch((): string[] => []);
  const file =
    names.find((name) => name === declared) ?? names.sort().find((name) => name.endsWith('.kivo'));
  if (!file) throw new Error('no .kivo artifact in source directory');
  return file;
}
