import { execFileSync } from 'node:child_process';
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { setDefaultCACertificates } from 'node:tls';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { type DownloadSite, startDownloadSite, tarballOf } from '../../testing/download-site.ts';
import { sha256, writeFiles } from '../../testing/sample-package.ts';
import { useTemporaryUserData } from '../../testing/user-data.ts';
import { type ResolveOptions, resolveProgram } from './app-programs.ts';
import { releaseDownloads, removeUnusedDownloads } from './entry.ts';
import { GC_GRACE_MS } from './managed/registry-file.ts';

let site: DownloadSite;
let userData: string;
beforeEach(async () => {
  userData = await useTemporaryUserData();
  site = await startDownloadSite();
  onTestFinished(site.close);
  setDefaultCACertificates([site.cert]);
  for (const [name, value] of Object.entries(site.env)) vi.stubEnv(name, value);
  vi.spyOn(console, 'log').mockReturnValue();
});

/** The command, or the failure as one line. */
function resolve(binary: object, range = '>=20', appId = 'a', options?: ResolveOptions) {
  const manifest = {
    binaries: [{ name: 'node', ...binary }],
    runtimes: [{ kind: 'node', version: range }],
  };
  const app = { appId, filesDir: userData, folder: join(userData, 'app'), manifest };
  return resolveProgram(app, 'node', options).then(
    ({ command }) => command,
    ({ code, installHint, message }) => `${code} ${installHint}: ${message}`,
  );
}
const managedNode = { source: 'managed_runtime', runtime: 'node' };
const here = { os: process.platform, arch: process.arch };
const listed = (folder: string) => readdirSync(join(userData, folder)).sort();
const registry = () =>
  JSON.parse(readFileSync(join(userData, 'runtimes/runtime_registry.json'), 'utf8')).runtimes;

function publishRuntime(served: Buffer, changes: object = {}) {
  const url = `${site.origin}/node.tar.gz`;
  const entry = { kind: 'node', version: '22.0.0', ...here, url, sha256: sha256(served) };
  const index = { version: '1', runtimes: [{ ...entry, ...changes }] };
  site.put({ 'node.tar.gz': served, 'runtimes/index.json': JSON.stringify(index) });
}

test('each source finds its program or says what is wrong, also without an index', async () => {
  vi.stubEnv('KIVOSTRELL_RUNTIME_INDEX_URL', undefined);
  vi.stubEnv('KIVOSTRELL_TOOL_INDEX_URL', undefined);
  writeFiles(userData, { 'app/bin/own': '', outside: '' });
  site.put({ own: 'own' });
  const download_url = `${site.origin}/own`;
  const download = { source: 'runtime_download', download_url, sha256: sha256('own') };
  const cases: [object, RegExp, ResolveOptions?][] = [
    [{ source: 'system' }, /^\/.*node$/],
    [{ name: 'git', source: 'system' }, /^NOT_DECLARED.*Declared names: \["git"\]/],
    [{ source: 'sidecar', path: 'bin/own' }, /app.bin.own$/],
    [{ source: 'sidecar', path: 'bin/gone' }, /^SIDECAR_MISSING.*re-install/],
    [{ source: 'sidecar', path: '../outside' }, /^INVALID_MANIFEST.*outside appRoot/],
    [{ source: 'managed_runtime', runtime: 'python' }, /^INVALID_MANIFEST/],
    [managedNode, /^INSTALL_REQUIRED.*runtime node@>=20/, { installs: 'none' }],
    [managedNode, /^INSTALL_REQUIRED.*KIVOSTRELL_RUNTIME_INDEX_URL/],
    [{ source: 'managed_tool' }, /^INSTALL_REQUIRED.*KIVOSTRELL_TOOL_INDEX_URL/],
    [download, /^INSTALL_REQUIRED.*\/own/],
    [download, /runtimes-app.a.node$/, { installs: 'all' }],
    [download, /runtimes-app.a.node$/],
    [{ ...download, sha256: sha256('newer') }, /CHECKSUM_FAILED/, { installs: 'all' }],
  ];
  for (const [binary, expected, options] of cases) {
    expect(await resolve(binary, '>=20', 'a', options)).toMatch(expected);
  }
  writeFiles(userData, { 'runtimes-app/a/node': 'changed' });
  expect(await resolve(download)).toMatch(/^INSTALL_REQUIRED/);
});

test('a published runtime is downloaded once, shared, and removed a week after its last app', async () => {
  site.releaseNode('22.1.0');
  await site.publishNode('22.1.0');
  site.requests.length = 0;
  // What an interrupted install leaves behind.
  writeFiles(userData, { 'runtimes/node-22.1.0/half': '', 'runtimes/node-9.staging-1-x/f': '' });

  const [command = '', same] = await Promise.all(
    ['b', 'a'].map((appId) => resolve(managedNode, '>=20', appId)),
  );
  expect(execFileSync(command, ['-p', 'process.env.FAKE_NODE']).toString()).toBe('22.1.0\n');
  expect([same, site.requests.length]).toEqual([command, 2]);
  expect(registry()['node-22.1.0']).toMatchObject({ refs: ['a', 'b'], ref_count: 2 });
  expect(await resolve(managedNode, '<22', 'c')).toContain('NO_PUBLISHED_RUNTIME');

  vi.useFakeTimers({ toFake: ['Date'] });
  onTestFinished(() => void vi.useRealTimers());
  const remainsAfter = async (ms: number) => {
    vi.setSystemTime(Date.now() + ms);
    await removeUnusedDownloads();
    return existsSync(command);
  };
  await releaseDownloads('a');
  expect(await remainsAfter(GC_GRACE_MS)).toBe(true);
  await releaseDownloads('b');
  expect([await remainsAfter(GC_GRACE_MS - 1), await remainsAfter(1)]).toEqual([true, false]);
  expect([listed('runtimes'), registry()]).toEqual([['runtime_registry.json'], {}]);
});

test('the publishing tool uploads nothing if an official build was tampered with', async () => {
  site.releaseNode('22.1.0');
  site.put({ 'dist/v22.1.0/node-v22.1.0-win-x64.zip': 'other' });
  await expect(site.publishNode('22.1.0')).rejects.toThrow('win-x64.zip sha256');
  expect(existsSync(join(site.folder, 'runtimes'))).toBe(false);
});

test('a changed download or an escaping archive installs nothing', async () => {
  const node = { 'top/bin/node': '' };
  const good = tarballOf(node);
  const changed = Buffer.from(good).fill(7, 4, 5);
  const outside = join(userData, 'outside');
  mkdirSync(outside);
  mkdirSync(join(userData, 'runtimes'));
  const cases: [Buffer, string, object?][] = [
    [
      changed,
      'CHECKSUM_FAILED: [managed-runtime-registry] sha256 mismatch for node-22.0.0: expected ',
      { sha256: sha256(good) },
    ],
    [tarballOf({ ...node, 'top/../../../../outside/file': '' }), 'parent-dir traversal'],
    [tarballOf({ ...node, [join(outside, 'file')]: '' }), 'is absolute path'],
    [tarballOf({ 'top/bin/node': { link: '/bin/sh' } }), 'leads outside'],
    [tarballOf({ ...node, 'top/out': { link: outside }, 'top/out/file': '' }), 'INSTALL_FAILED'],
    [
      good,
      'INDEX_FETCH_FAILED: [runtime-fetcher] index.json entry 0 is malformed: {"kind":"node"',
      { url: 'http://localhost/node.tar.gz' },
    ],
    [
      good,
      'DOWNLOAD_FAILED: [runtime-fetcher] tarball fetch failed: HTTP 404',
      { url: `${site.origin}/gone` },
    ],
  ];
  for (const [served, expected, changes] of cases) {
    publishRuntime(served, changes);
    expect(await resolve(managedNode)).toContain(expected);
    expect([listed('runtimes'), listed('outside')], expected).toEqual([[], []]);
  }

  publishRuntime(good);
  const signal = AbortSignal.abort();
  expect(await resolve(managedNode, '*', 'a', { signal })).toContain('CANCELLED');
  const damages = {
    '{': 'is not valid JSON: ',
    '[]': 'registry must be a JSON object',
    '{"schema":2}': 'registry schema mismatch: expected 1, got 2. Manual',
    '{"schema":1}': 'registry.runtimes must be an object',
    '{"schema":1,"runtimes":{"node-1":{}}}': 'registry entry "node-1" is malformed',
  };
  for (const [text, problem] of Object.entries(damages)) {
    writeFiles(userData, { 'runtimes/runtime_registry.json': text });
    expect(await resolve(managedNode)).toMatch(
      /^INSTALL_REQUIRED REGISTRY_CORRUPT: Managed runtime registry could not be loaded: \[managed-runtime-registry\] /,
    );
    expect(await resolve(managedNode)).toContain(problem);
  }
});

test('an app gets the highest version of a tool in its range, not one that another installed', async () => {
  const archive = tarballOf({ 'top/bin/ff': 'seven' });
  const tool = (version: string, name: string, bytes: string | Buffer) => {
    site.put({ [name]: bytes });
    return { tool: 'ff', version, ...here, url: `${site.origin}/${name}`, sha256: sha256(bytes) };
  };
  const tools = [
    tool('6.1.0', 'six', 'six'),
    { ...tool('7.0.0', 'seven', archive), archiveType: 'tar.gz', executablePath: 'bin/ff' },
    tool('2026.01.01', 'dated', 'dated'),
  ];
  site.put({ 'tools.json': JSON.stringify({ version: '1', tools }) });
  const pathOf = (version: string) => resolve({ source: 'managed_tool', tool: 'ff', version });
  const contentOf = async (version: string) => readFileSync(await pathOf(version), 'utf8');

  expect(await contentOf('<7')).toBe('six');
  expect(await contentOf('>=7')).toBe('seven');
  expect(await contentOf('2026.01.01')).toBe('dated');
  rmSync(await pathOf('<7'));
  expect(await contentOf('<7')).toBe('six');
  expect(await pathOf('>=8')).toContain('NO_PUBLISHED_TOOL');
});
