import { mkdtempSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, relative } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { getDotFolder, getUserDataDir, preparePaths } from './paths.ts';

test("the program's folders are absolute, and closed to other accounts", () => {
  const home = mkdtempSync(join(tmpdir(), 'paths-'));
  onTestFinished(() => {
    vi.unstubAllEnvs();
    rmSync(home, { recursive: true });
  });
  for (const name of ['HOME', 'USERPROFILE']) vi.stubEnv(name, home);
  vi.stubEnv('KIVOSTRELL_USER_DATA_DIR', relative('.', join(home, 'data')));
  preparePaths();
  expect(process.env.KIVOSTRELL_USER_DATA_DIR).toBe(join(home, 'data'));
  if (process.platform === 'win32') return;
  for (const folder of [getUserDataDir(), getDotFolder()]) {
    expect(statSync(folder).mode & 0o777, folder).toBe(0o700);
  }
});
