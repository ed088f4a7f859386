import { execFileSync } from 'node:child_process';
import { existsSync, globSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { replaceFileSync } from '@kivostrell/node-kit/atomic-write';
import { expect, onTestFinished, test, vi } from 'vitest';
import { authoringServerEnv } from '../../testing/authoring-server.ts';
import { readServerConfig } from '../server/config.ts';
import { createServerContext } from '../server/context.ts';
import { shouldResetAutoSdkWorkspace, workspaceLockReadyForRequest } from './binding.ts';
import { ensureWorkspaceGit, gitCheckpoint, gitRevertHard } from './checkpoints.ts';
import { ensureCliChatPreparedWorkspace } from './prepare.ts';

const lock = '.kivostrell-workspace.json';

function fill(cwd: string, files: Record<string, string>): string {
  for (const [name, content] of Object.entries(files)) replaceFileSync(join(cwd, name), content);
  return cwd;
}

test('a workspace is reset when it may hold the files of another app', () => {
  const ownLock = { [lock]: '{"appId":"APP-1"}' };
  const ownManifest = { 'manifest.json': '{"id":"app.local.app-1"}' };
  const cases: [Record<string, string>, existingApp: boolean, isReset: boolean][] = [
    [{ '.uploads/a.txt': '' }, false, false],
    [{ ...ownLock, ...ownManifest }, false, false],
    [{ ...ownLock, 'manifest.json': '{"id":7}' }, false, false],
    [{ ...ownLock, 'manifest.json': '{"id":"app.local.other"}' }, false, false],
    [{ ...ownLock, 'manifest.json': '{"id":' }, false, false],
    [{ [lock]: '{"appId":"APP-2"}', ...ownManifest }, false, true],
    [{ [lock]: '{' }, false, true],
    [ownManifest, true, false],
    [ownManifest, false, true],
  ];
  for (const [files, existingApp, isReset] of cases) {
    const root = mkdtempSync(join(tmpdir(), 'drafts-'));
    const request = { cwd: fill(join(root, 'APP-1'), files), appId: 'APP-1', existingApp };
    expect(shouldResetAutoSdkWorkspace(root, request), JSON.stringify(files)).toBe(isReset);
    expect(shouldResetAutoSdkWorkspace(join(root, 'elsewhere'), request)).toBe(false);
  }
});

test('two requests prepare a stale workspace once, keeping its uploads and a backup', async () => {
  const env = authoringServerEnv();
  vi.stubEnv('HOME', env.HOME);
  onTestFinished(() => void vi.unstubAllEnvs());
  const server = createServerContext(readServerConfig(env));
  const { draftsRoot } = server.config;
  const stale = { [lock]: '{"appId":"APP-2"}', 'secret.js': '', '.uploads/a.txt': 'kept' };
  const cwd = fill(join(draftsRoot, 'APP-1'), stale);
  server.sessions.writeSdkSessionId('APP-1', 'old');

  const request = { cwd, appId: 'APP-1', runId: 'r1', existingApp: false };
  const prepare = () => ensureCliChatPreparedWorkspace(server, request);
  expect(await Promise.all([prepare(), prepare()])).toEqual([
    { ok: true, prepared: true, existingApp: false },
    { ok: true, prepared: false, reason: 'lock_matches' },
  ]);
  expect(workspaceLockReadyForRequest(request)).toBe(true);
  expect(workspaceLockReadyForRequest({ ...request, runId: 'r2' })).toBe(false);
  expect(readFileSync(join(cwd, '.uploads/a.txt'), 'utf8')).toBe('kept');
  expect(existsSync(join(cwd, 'secret.js'))).toBe(false);
  expect(globSync('.history/APP-1/r1-*/secret.js', { cwd: draftsRoot })).toHaveLength(1);
  expect(server.sessions.readSdkSessionId('APP-1')).toBeNull();
});

test('a creation that was stopped keeps its files, whatever its manifest says by then', async () => {
  const env = authoringServerEnv();
  vi.stubEnv('HOME', env.HOME);
  onTestFinished(() => void vi.unstubAllEnvs());
  const server = createServerContext(readServerConfig(env));
  const request = { appId: 'APP-1', existingApp: false };
  const cwd = fill(join(server.config.draftsRoot, 'APP-1'), { '.uploads/a.txt': '' });
  await ensureCliChatPreparedWorkspace(server, { ...request, cwd, runId: 'r1' });
  const manifests = ['{"id":"app.local.other","name":"Timer"}', '{"id":'];
  for (const [index, manifest] of manifests.entries()) {
    fill(cwd, { 'manifest.json': manifest, 'index.html': 'half written' });
    await ensureCliChatPreparedWorkspace(server, { ...request, cwd, runId: `r${index + 2}` });
    expect(readFileSync(join(cwd, 'index.html'), 'utf8')).toBe('half written');
    const { id, name } = JSON.parse(readFileSync(join(cwd, 'manifest.json'), 'utf8'));
    expect([id, name]).toEqual(['app.local.app-1', index === 0 ? 'Timer' : 'New app']);
  }
});

test('checkpoints stay inside the workspace, and a failed one has no ref', async () => {
  const outer = mkdtempSync(join(tmpdir(), 'outer-'));
  execFileSync('git', ['init', '-q', outer]);
  const cwd = fill(join(outer, 'app'), { 'index.html': 'good' });
  expect(await gitCheckpoint(cwd)).toBeNull();

  const baseline = (await ensureWorkspaceGit(cwd)) ?? '';
  writeFileSync(join(cwd, 'index.html'), 'worse');
  expect(await gitRevertHard(cwd, 'HEAD')).toBe(false);
  expect(await gitRevertHard(cwd, baseline)).toBe(true);
  expect(readFileSync(join(cwd, 'index.html'), 'utf8')).toBe('good');

  writeFileSync(join(cwd, '.git/index.lock'), '');
  expect(await gitCheckpoint(cwd, 'blocked')).toBeNull();
});
