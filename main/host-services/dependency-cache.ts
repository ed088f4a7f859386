// Scripts that the shell page fetched for apps. It chooses the keys and checks the hashes itself.
import { mkdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { atomicWrite } from '@kivostrell/node-kit/atomic-write';
import { getDotFolder } from '../core/paths.ts';

const getFolder = () => join(getDotFolder(), 'dep-cache');

export async function readDependency(
  key: string,
): Promise<{ ok: true; content: string; hash: string } | { ok: false }> {
  try {
    const { script, meta } = filesOf(key);
    const content = await readFile(script, 'utf8');
    return { ok: true, content, hash: JSON.parse(await readFile(meta, 'utf8')).hash };
  } catch {
    return { ok: false };
  }
}

export async function writeDependency(key: string, content: string, hash: string): Promise<void> {
  const { script, meta } = filesOf(key);
  await mkdir(getFolder(), { recursive: true });
  await atomicWrite(script, content);
  // Written last: without its metadata the script counts as missing.
  await atomicWrite(meta, JSON.stringify({ hash, cachedAt: Date.now() }));
}

function filesOf(key: string) {
  const path = join(getFolder(), key.replace(/[^A-Za-z0-9@._-]/g, '_'));
  return { script: `${path}.js`, meta: `${path}.meta.json` };
}
