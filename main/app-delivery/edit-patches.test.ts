import { mkdir, readdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import type { FilePatch } from '../../contracts/edit-patch/multi-file.ts';
import { computeRevision, type EditOperation } from '../../contracts/edit-patch/patch.ts';
import { useTemporaryUserData } from '../../testing/user-data.ts';
import { resolveAppDir } from '../app-home/app-paths.ts';
import { applyFilePatches, applyPagePatch } from './edit-patches.ts';

const appId = 'app.local.app-a';
const page = '<h1>Old</h1><br>';
const pathOf = (file: string) => join(resolveAppDir(appId), file);
const read = (file: string) => readFile(pathOf(file), 'utf8');

beforeEach(async () => {
  await useTemporaryUserData();
  await mkdir(resolveAppDir(appId), { recursive: true });
  await writeFile(pathOf('index.html'), page);
  await writeFile(pathOf('app.js'), 'a(); b(); b();');
});

test('a page patch changes its element or nothing, and forks a variant from another device', async () => {
  const meta = { dna_id: crypto.randomUUID(), variant_id: crypto.randomUUID() };
  await writeFile(pathOf('manifest.json'), JSON.stringify({ schema_version: 2, meta }));
  const rename: EditOperation = { action: 'replace', target: 'h1', content: 'New' };
  const apply = (operations: EditOperation[], base_revision = computeRevision(page)) =>
    applyPagePatch(appId, { base_revision, operations });
  const refusals = [
    await apply([rename], 'stale'),
    await apply([{ ...rename, target: 'h2' }]),
    await apply([{ ...rename, content: '<b>' }]),
    await apply([{ action: 'delete', target: 'h1' }, rename]),
  ];
  expect(refusals.map((reply) => !reply.ok && reply.errorType)).toEqual([
    'revision_mismatch',
    'selector_not_found',
    'validation_failed',
    'apply_failed',
  ]);
  expect(await read('index.html')).toBe(page);

  expect(await apply([rename])).toMatchObject({ ok: true, newAppRev: 2, forked: true });
  expect(await read('index.html')).toBe('<h1>New</h1><br>');
  expect(JSON.parse(await read('manifest.json')).meta.forked_from.variant_id).toBe(meta.variant_id);
});

test('a patch of several files is one revision, or changes nothing', async () => {
  const create: FilePatch = { path: 'new.css', mode: 'full_replace', content: 'p {}' };
  const change = { path: 'app.js', mode: 'search_replace', search: 'a()', replace: '$&' } as const;
  const apply = (patches: FilePatch[], base_revision = '0') =>
    applyFilePatches(appId, { base_revision, patches: [create, ...patches] });
  const refusals = [
    await apply([], '7'),
    await apply([{ ...change, path: 'gone.js' }]),
    await apply([{ ...change, search: 'b()' }]),
    await apply([{ ...create, path: '../outside.js' }]),
    await apply([null as never]),
  ];
  expect(refusals.map((reply) => !reply.ok && reply.errorType)).toEqual([
    'revision_mismatch',
    'file_not_found',
    'apply_failed',
    'path_invalid',
    'invalid_patch',
  ]);
  expect(await readdir(resolveAppDir(appId))).toEqual(['app.js', 'index.html']);

  await writeFile(pathOf('old.js'), '');
  expect(await apply([change, { path: 'old.js', mode: 'delete' }])).toMatchObject({
    newAppRev: 1,
    appliedFiles: ['new.css', 'app.js', '-old.js'],
  });
  expect(await read('app.js')).toBe('$&; b(); b();');
});
