import { existsSync, mkdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { useTemporaryUserData } from '../../testing/user-data.ts';
import { type Caller, dispatchCall } from '../ipc/registry.ts';
import { registerAgentFiles } from './agent-files.ts';

const shell: Caller = {
  kind: 'shell',
  frameId: 'top',
  send: () => true,
  isAlive: () => true,
  onGone: () => () => {},
};
registerAgentFiles();
const invoke = (channel: string, ...args: unknown[]) =>
  dispatchCall(shell, `kivoagent:${channel}`, args);

test('the shell can access single files of an app and of the workspace, and nothing outside them', async () => {
  const home = await useTemporaryUserData();
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const copy = join(home, 'apps', 'app.a', 'branch');
  mkdirSync(join(copy, 'sub'), { recursive: true });
  writeFileSync(join(home, 'secret'), 'key');
  writeFileSync(join(copy, 'index.html'), '<p>');
  symlinkSync(join(home, 'secret'), join(copy, 'link.html'));
  const read: [appId: string, name: string, text: string | null][] = [
    ['app.a', 'index.html', '<p>'],
    ['app.a', 'link.html', null],
    ['app.a', 'sub', null],
    ['app.a', 'sub/x', null],
    ['app.a', '..', null],
    ['..', 'secret', null],
    ['', 'index.html', null],
  ];
  for (const [appId, name, text] of read) {
    expect(await invoke('read-app-file', appId, name), `${appId} ${name}`).toBe(text);
  }

  expect(await invoke('write-workspace-file', 'notes/a.md', 'A')).toEqual({ ok: true });
  expect(await invoke('workspace-file-exists', 'notes/a.md')).toBe(true);
  expect(readFileSync(join(home, 'kivoagent', 'notes', 'a.md'), 'utf8')).toBe('A');
  symlinkSync(home, join(home, 'kivoagent', 'link'));
  const refused: [string, string][] = [
    ['link/secret', 'Path traversal'],
    ['', 'Invalid filename'],
    ['../secret', 'Invalid filename'],
    ['a\\b', 'Invalid filename'],
    [join(home, 'secret'), 'Path traversal'],
  ];
  for (const [name, error] of refused) {
    expect(await invoke('write-workspace-file', name, 'x'), name).toEqual({ ok: false, error });
    expect(await invoke('workspace-file-exists', name), name).toBe(false);
  }
});

test("an app's guide bundle is stored, and never written through a symbolic link", async () => {
  const home = await useTemporaryUserData();
  expect(await invoke('get-app-bundle', 'app.a')).toBeNull();
  expect(await invoke('set-app-bundle', 'app.a', ' experimental\n')).toEqual({ ok: true });
  expect(await invoke('get-app-bundle', 'app.a')).toBe('experimental');
  expect(await invoke('set-app-bundle', 'app.a', '../x')).toMatchObject({
    error: 'Invalid bundle name',
  });
  expect(await invoke('set-app-bundle', '..', 'stable')).toMatchObject({ error: 'Invalid appId' });

  const elsewhere = join(home, 'elsewhere');
  mkdirSync(elsewhere);
  symlinkSync(elsewhere, join(home, 'kivoagent', 'app-bundles', 'app.b'));
  expect(await invoke('set-app-bundle', 'app.b', 'stable')).toMatchObject({
    error: 'Refusing to follow symlinked path component',
  });
  expect(existsSync(join(elsewhere, 'bundle'))).toBe(false);
});

test("deleting an app's files removes only its legacy folder, whatever the id", async () => {
  const home = await useTemporaryUserData();
  // Flags are read once, on first use, which happens below.
  vi.stubEnv('KIVOSTRELL_FLAGS', 'KIVOAGENT_APPDIR_REDIRECT=false');
  const old = join(home, 'kivoagent', 'apps', 'app.a');
  mkdirSync(old, { recursive: true });
  expect(await invoke('delete-app-files', '')).toEqual({ ok: false });
  expect(await invoke('delete-app-files', '..')).toMatchObject({ ok: false });
  expect(existsSync(old)).toBe(true);
  expect(await invoke('delete-app-files', 'app.a')).toEqual({ ok: true });
  expect(existsSync(old)).toBe(false);
});
