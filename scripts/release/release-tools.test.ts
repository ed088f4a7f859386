import { execFile } from 'node:child_process';
import { chmodSync, mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { afterAll, expect, onTestFinished, test } from 'vitest';
import { fakeTools } from '../../testing/fake-tools.ts';
import { releaseTinyVersion, startReleaseSite } from '../../testing/release-site.ts';
import { readFiles, writeFiles } from '../../testing/sample-package.ts';
import { createInstallation, packInstallation } from '../package/archive.ts';
import { windowsTarget } from '../package/windows.ts';
import { fetchPortableGit } from './fetch-portable-git.ts';

const folder = mkdtempSync(join(tmpdir(), 'release-tools-'));
afterAll(() => rmSync(folder, { recursive: true, force: true }));

function runTool(name: string, args: string[], env = {}) {
  const options = { env: { ...process.env, ...env } };
  return new Promise<{ status: unknown; output: string }>((resolve) =>
    execFile(
      process.execPath,
      [join(import.meta.dirname, name), ...args],
      options,
      (error, ...texts) => resolve({ status: error?.code ?? 0, output: texts.join('') }),
    ),
  );
}

const retry = 'retry-transient-notary-command.ts';
const guard = 'guard-dev-instance-env.ts';
const [tried, leftover] = [join(folder, 'tried'), join(folder, 'leftover')];
const failsOnce = `mkdir ${leftover} || exit 9; [ -e ${tried} ] && exit; touch ${tried}; echo HTTPClientError; exit 1`;
const devData = {
  KIVOSTRELL_USER_DATA_DIR: '/x/KivoStrellRemoteDev/runtime/a',
  KIVO_DEBUG_PORT: '1',
};

test.each([
  [
    retry,
    ['--retry-delay-ms=0', '--clean', leftover, '--', 'sh', '-c', failsOnce],
    {},
    0,
    /attempt 2\/3/,
  ],
  [retry, ['--label=pack', '--', 'sh', '-c', 'exit 42'], {}, 42, /^-> pack attempt 1\/3\n$/],
  [retry, ['--max', '0', '--', 'true'], {}, 1, /^Usage: .*\nInvalid --max value: 0/],
  [guard, [], { KIVO_DEBUG_PORT: '' }, 0, /^$/],
  [guard, [], devData, 1, /dev-only env: KIVO_DEBUG_PORT, KIVOSTRELL_USER_DATA_DIR/],
  ['check-entitlements.ts', [], {}, 0, /ok: /],
  ['check-entitlements.ts', ['package.json'], {}, 1, /missing: com\.apple/],
])('%s, case %#', async (name, args, env, status, output) => {
  expect(await runTool(name, args, env)).toEqual({ status, output: expect.stringMatching(output) });
});

test('a release reaches the beta channel only, with a history copy of its feed', async () => {
  const site = await startReleaseSite(join(folder, 'site'));
  onTestFinished(async () => void (await site.close()));
  const release = join(folder, 'release');
  await releaseTinyVersion(release, '1.2.0');
  const { installation } = createInstallation(release, '1.2.0', 'win32');
  await packInstallation(installation, '1.2.0', 1, windowsTarget);
  writeFiles(folder, { 'bin/ossutil': '#!/bin/sh\ncp "$2" "$3"\n' });
  chmodSync(join(folder, 'bin/ossutil'), 0o755);
  const PATH = join(folder, 'bin') + delimiter + process.env.PATH;
  const env = { PATH, OSS_PREFIX: site.folder, KIVOSTRELL_UPDATE_URL: site.url };
  const publish = (tag: string) => runTool('publish.ts', ['--tag', tag, release], env);

  expect((await publish('refs/tags/a/b')).output).toContain('must not contain path separators');
  expect((await publish('refs/tags/v1.2.0')).status).toBe(0);
  expect(readdirSync(site.folder).filter((name) => !name.endsWith('.tar.gz'))).toEqual([
    'KivoStrell-1.2.0-windows.zip',
    'beta-linux.yml',
    'beta.yml',
    'v1.2.0-beta-linux.yml',
    'v1.2.0-beta.yml',
  ]);
  site.overrides.set('beta-linux.yml', () => new Response('version: 1.1.0'));
  expect((await publish('v1.2.0')).output).toContain('is not served as uploaded');
});

test('portable Git is pruned, fetched once, and kept when a later fetch fails', async () => {
  const target = join(folder, 'git');
  const kept = { 'bin/bash.exe': 'bash', 'usr/bin/ls.exe': 'ls' };
  let files: Record<string, string> = {
    ...kept,
    'usr/share/vim/a': '',
    'mingw64/bin/Avalonia.X': '',
  };
  const { calls } = fakeTools({
    sh: () => '/opt/7z\n',
    curl: () => {},
    '7z': (_verb, _archive, output = '') => writeFiles(output.slice(2), files),
  });
  await fetchPortableGit(target);
  await fetchPortableGit(target);
  expect(calls.filter(([tool]) => tool === 'curl')).toHaveLength(1);
  files = { other: '' };
  await expect(fetchPortableGit(target, { force: true })).rejects.toThrow('no bin/bash.exe');
  expect(readFiles(target)).toEqual({ ...kept, '.version': '2.54.0\n' });
});
