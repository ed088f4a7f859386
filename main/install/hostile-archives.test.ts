import { execFileSync } from 'node:child_process';
import { chmodSync, existsSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { zipSync } from 'fflate';
import { expect, test } from 'vitest';
import { packAppDir } from '../../contracts/package/zip/pack.ts';
import { listPackageFiles, peekManifestJson } from '../../contracts/package/zip/unpack.ts';
import { useInstallFolders } from '../../testing/install-folders.ts';
import {
  readFiles,
  requestFor,
  sampleAppId,
  sampleFiles,
  writeFiles,
  zipOf,
} from '../../testing/sample-package.ts';
import { resolveAppDir } from '../app-home/app-paths.ts';
import { installService } from './install-service.ts';

const { installArtifact } = installService;
const valid = () => zipOf(sampleFiles());
const withFiles = (files: Record<string, string>) => () => zipOf(sampleFiles({}, files));
const withUnlisted = (name: string) => () => zipOf({ ...sampleFiles(), [name]: 'x' });
const json = (value: unknown) => () => Buffer.from(JSON.stringify(value));
const zeros = () => zipOf(sampleFiles({}, { zeros: new Uint8Array(40 * 1024 * 1024) }));

function withSymlink(): Uint8Array {
  const files = Object.entries(sampleFiles({}, { link: '/etc' })).map(([name, text]) => [
    name,
    [Buffer.from(text), { os: 3, attrs: (name === 'link' ? 0o120777 : 0o100644) * 2 ** 16 }],
  ]);
  return zipSync(Object.fromEntries(files));
}

function withDuplicate(): Buffer {
  const text = withUnlisted('INDEX.HTML')().toString('latin1');
  return Buffer.from(text.replaceAll('INDEX.HTML', 'index.html'), 'latin1');
}

/** The central directory claims that the last entry unpacks to 100 bytes. */
function withUnderstatedSize(): Buffer {
  const archive = zeros();
  archive.writeUInt32LE(100, archive.lastIndexOf('PK\x01\x02') + 24);
  return archive;
}

test.each<[string, () => Uint8Array, string]>([
  ['path traversal', withUnlisted('../../evil.js'), 'path traversal blocked: ../../evil.js'],
  ['traversal with backslashes', withUnlisted('..\\evil.js'), 'path traversal blocked'],
  ['an absolute path', withUnlisted('/tmp/evil.js'), 'path traversal blocked: /tmp/evil.js'],
  ['a drive letter', withUnlisted('C:/evil.js'), 'path traversal blocked'],
  ['a symlink', withSymlink, 'links and devices are not allowed: link'],
  ['a duplicate name', withDuplicate, 'duplicate entry: index.html'],
  ['names that collide in case', withFiles({ 'INDEX.html': 'x' }), 'differ only in case'],
  ['a file that is also a folder', withFiles({ a: 'x', 'a/b': 'x' }), 'both a file and a folder'],
  ['a ZIP bomb', zeros, 'package is too large'],
  ['a ZIP bomb that lies about its size', withUnderstatedSize, 'entry zeros is corrupt'],
  ['a truncated file', () => valid().subarray(0, -30), 'archive is corrupt or truncated'],
  ['an altered file', () => zipOf({ ...sampleFiles(), 'index.html': 'x' }), 'sha256 mismatch'],
  ['an undeclared file', withUnlisted('notes.txt'), 'not declared in manifest.entries[]'],
  ['no manifest', () => zipOf({ 'index.html': 'x' }), 'manifest.json missing'],
  ['a bad manifest', () => zipOf(sampleFiles({ name: '' })), 'name must be a non-empty string'],
  ['malformed handlers', withFiles({ 'handlers.json': '{' }), 'handlers.json is unreadable'],
  [
    'a tool without a name',
    withFiles({ 'handlers.json': '{"format_version":2,"tools":[{}]}' }),
    'handlers.json: tools[0].tool_name must be non-empty string',
  ],
  [
    'a bad tool schema',
    () => zipOf(sampleFiles({ exports: [{ name: 'a', input_schema: { type: 'x' } }] })),
    'unsupported type: x',
  ],
  ['no package at all', () => Buffer.from('hello'), 'artifact is not a V2 ZIP'],
  ['traversal in a files map', json({ files: { '../evil.js': 'x' } }), 'path traversal blocked'],
])('a package with %s is refused and leaves nothing on disk', async (_, build, message) => {
  const { userData } = await useInstallFolders();
  expect(await installArtifact(requestFor(build()))).toMatchObject({
    state: 'rollback_done',
    error: { code: 'E_VALIDATION', message: expect.stringContaining(message) },
  });
  expect(Object.keys(readFiles(userData))).toEqual([expect.stringMatching(/^downloads\//)]);
  expect(existsSync(join(userData, 'apps'))).toBe(false);
});

test('a look into a ZIP bomb does not unpack it', async () => {
  const list = (padding: number) =>
    listPackageFiles(zipOf(sampleFiles({}, { 'handlers.json': ' '.repeat(padding) })));
  expect(await list(10)).toHaveLength(3);
  expect(await list(40 * 1024 * 1024)).toEqual([]);
});

test('a wrong or malformed checksum is refused before anything is staged', async () => {
  const { stagingRoot } = await useInstallFolders();
  for (const checksum of [`sha256:${'0'.repeat(64)}`, 'md5:00', 'nonsense']) {
    const result = await installArtifact(requestFor(valid(), { checksum }));
    expect(result, checksum).toMatchObject({ error: { code: 'E_CHECKSUM' } });
  }
  expect(existsSync(stagingRoot)).toBe(false);
});

test('a package made by zip installs, and its export passes unzip -t and installs again', async () => {
  const { userData } = await useInstallFolders();
  const source = join(userData, 'source');
  const files = { 'code/笔记.js': 'x'.repeat(1000), 'bin/tool': '#!/bin/sh', empty: '' };
  writeFiles(source, sampleFiles({}, { ...files, 'dna.db': 'stale' }));
  chmodSync(join(source, 'bin/tool'), 0o755);
  execFileSync('zip', ['-qr', '../made.kivo', '.'], { cwd: source });
  const made = readFileSync(join(userData, 'made.kivo'));
  expect(await installArtifact(requestFor(made))).toMatchObject({ ok: true });

  const branch = resolveAppDir(sampleAppId);
  writeFiles(branch, { 'logs/run.log': 'private', '.kivoagent/app-mcp.json': '{}' });
  const exported = await packAppDir(branch);
  writeFileSync(join(userData, 'exported.kivo'), exported);
  const report = execFileSync('unzip', ['-t', 'exported.kivo'], { cwd: userData });
  expect(report.toString()).toContain('No errors detected');
  const paths = ['bin/tool', 'code/笔记.js', 'empty', 'index.html'];
  expect((await peekManifestJson(exported))?.entries).toMatchObject(
    paths.map((path) => ({ path })),
  );

  expect(await installArtifact(requestFor(exported))).toMatchObject({ ok: true });
  expect(readFiles(branch)).toMatchObject(files);
  expect(statSync(join(branch, 'bin/tool')).mode & 0o100).toBe(0o100);
});
