import { lstat, readdir, rm } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { externalFileActions } from '../../../contracts/app-bridge/actions/files.ts';
import { notAFile, readContent, statExisting, writeContent } from '../contained-files.ts';
import { resolveExternalPath } from '../external-roots.ts';
import { defineFamily } from '../family.ts';

const maxListingDepth = 2;
const maxListingEntries = 200;
const skippedNames = ['node_modules', '.git'];

export const externalFileFamily = defineFamily(
  externalFileActions,
  {
    'host.fs.read': ({ path, encoding }, { appId }) =>
      readContent(resolveExternalPath(appId, path, 'read'), encoding),
    'host.fs.write': (file, { appId }) =>
      writeContent(resolveExternalPath(appId, file.path, 'write'), file),
    'host.fs.remove': async ({ path }, { appId }) => {
      const file = resolveExternalPath(appId, path, 'write');
      if (!(await statExisting(file)).isFile()) throw notAFile(file);
      await rm(file);
      return { ok: true };
    },
    'host.fs.stat': async ({ path }, { appId }) => {
      const facts = await statExisting(resolveExternalPath(appId, path, 'read'));
      const { size, mtimeMs } = facts;
      return { ok: true, size, mtimeMs, isDirectory: facts.isDirectory() };
    },
    'host.fs.list': async ({ path }, { appId }) => ({
      ok: true,
      entries: await listTree(resolveExternalPath(appId, path, 'read')),
    }),
  },
  'host_fs',
);

/** Links are listed but never followed. */
async function listTree(root: string) {
  const top = await statExisting(root);
  if (!top.isDirectory()) return [{ path: basename(root), size: top.size, mtimeMs: top.mtimeMs }];
  const entries: { path: string; size: number; mtimeMs: number }[] = [];
  const enter = async (below: string, depth: number): Promise<void> => {
    if (depth > maxListingDepth || entries.length > maxListingEntries) return;
    const names = await readdir(join(root, below)).catch(() => []);
    for (const name of names.filter((one) => !skippedNames.includes(one))) {
      const facts = await lstat(join(root, below, name)).catch(() => undefined);
      if (facts?.isDirectory()) await enter(`${below}${name}/`, depth + 1);
      else if (facts)
        entries.push({ path: below + name, size: facts.size, mtimeMs: facts.mtimeMs });
    }
  };
  await enter('', 0);
  return entries;
}
