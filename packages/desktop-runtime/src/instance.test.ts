import { spawnSync } from 'node:child_process';
import { chmodSync, existsSync, mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { connect } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { fakeProcess } from '../../../testing/fake-tools.ts';
import { leaveRoot } from '../../../testing/leave-root.ts';
import { holdProfile } from './instance.ts';

test.each(['linux', 'darwin'] as const)(
  'one process holds a profile, and the next one waits if it is quitting: %s',
  async (platform) => {
    fakeProcess({ platform });
    const folder = mkdtempSync(join(tmpdir(), 'profile-'));
    onTestFinished(() => rmSync(folder, { recursive: true }));
    let isQuitting = false;
    const release = await holdProfile(folder, () => !isQuitting);
    expect(await holdProfile(folder, () => true)).toBe(undefined);

    isQuitting = true;
    const next = holdProfile(folder, () => true);
    release?.();
    const releaseNext = await next;
    expect(releaseNext).toBeTypeOf('function');
    releaseNext?.();
  },
);

test("another user's endless message does not fill the memory", async () => {
  fakeProcess({ platform: 'darwin' });
  const folder = mkdtempSync(join(tmpdir(), 'profile-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const release = await holdProfile(folder, () => true);
  const socket = connect(join(folder, 'instance')).on('error', () => {});
  socket.write(Buffer.alloc(8 * 2 ** 20, 'x'));
  await new Promise((resolve) => socket.on('close', resolve));
  release?.();
});

test('a socket file that a crash has left behind is replaced, by one of several launches', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'profile-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  leaveStaleSocket(folder);
  expect(existsSync(join(folder, 'instance'))).toBe(true);
  const launches = Array.from({ length: 5 }, () => holdProfile(folder, () => true));
  const holders = (await Promise.all(launches)).filter((release) => release !== undefined);
  expect(holders).toHaveLength(1);
  holders[0]?.();
});

test('a launch fails while another computer uses the profile over the network', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'profile-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const release = await holdProfile(folder, () => true);
  // From there, its socket looks like one that a crash has left behind.
  rmSync(join(folder, 'instance'));
  leaveStaleSocket(folder);
  await expect(holdProfile(folder, () => true)).rejects.toThrow('another computer');
  release?.();
  (await holdProfile(folder, () => true))?.();
});

test('a launch fails if it cannot write in the profile that a crash has left locked', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'profile-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  leaveStaleSocket(folder);
  // Nobody can open it as a database, on whatever disk.
  mkdirSync(join(folder, 'instance-lock'));
  await expect(holdProfile(folder, () => true)).rejects.toMatchObject({ path: folder });
});

test('a launch fails if another user has used the profile', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'profile-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  leaveStaleSocket(folder);
  chmodSync(join(folder, 'instance'), 0);
  leaveRoot(folder);
  await expect(holdProfile(folder, () => true)).rejects.toMatchObject({ path: folder });
});

test('a profile in a folder with a long name is held as well', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'x'.repeat(120)));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const release = await holdProfile(folder, () => true);
  expect(await holdProfile(folder, () => true)).toBe(undefined);
  release?.();
});

function leaveStaleSocket(folder: string): void {
  const script = `require('node:net').createServer()
    .listen(process.argv[1], () => process.kill(process.pid, 'SIGKILL'))`;
  spawnSync(process.execPath, ['-e', script, join(folder, 'instance')]);
}
