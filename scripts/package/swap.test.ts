import { execFile } from 'node:child_process';
import { mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { VersionedInstaller } from '@kivostrell/desktop-runtime/updates/versioned-installer';
import { afterAll, expect, test } from 'vitest';
import { createTinyInstallation, releaseTinyVersion } from '../../testing/release-site.ts';
import { LAUNCHER } from './archive.ts';

const run = promisify(execFile);
const folder = mkdtempSync(join(tmpdir(), 'swap-'));
afterAll(() => rmSync(folder, { recursive: true, force: true }));

const noRelaunch = { args: [], env: {} };
const start = async (installation: string) => (await run(join(installation, LAUNCHER))).stdout;

/** Updates to 2.0.0, and kills itself before its nth change to the file system. */
const updateUntilKilled = `
  import fs from 'node:fs';
  import { syncBuiltinESMExports } from 'node:module';
  const [program, archive, killAt] = process.argv.slice(1);
  let steps = 0;
  for (const module of [fs, fs.promises]) {
    for (const name of Object.keys(module)) {
      if (!/^(mkdir|mkdtemp|rename|rm|rmdir|unlink|write|writev|writeFile)(Sync)?$/.test(name)) continue;
      const real = module[name];
      module[name] = (...args) => {
        if (++steps === Number(killAt)) process.kill(process.pid, 'SIGKILL');
        return real(...args);
      };
    }
  }
  syncBuiltinESMExports();
  const { VersionedInstaller } = await import('@kivostrell/desktop-runtime/updates/versioned-installer');
  const installer = new VersionedInstaller(program);
  const folder = await installer.stage(archive, '2.0.0');
  installer.install({ version: '2.0.0', folder }, { relaunches: false });
  await installer.removeLeftovers();
`;

test('killed at any step, an update leaves a whole version, and the next try completes', async () => {
  const archive = await releaseTinyVersion(join(folder, 'release'), '2.0.0');
  /** Returns what starts after the kill; undefined if the update has fewer steps. */
  async function killAt(step: number): Promise<string | undefined> {
    const { installation, program } = createTinyInstallation(join(folder, `${step}`), '1.0.0');
    // What an earlier attempt has left, and a version that is due for removal.
    for (const name of ['2.0.0', '0.1.0', '0.2.0']) mkdirSync(join(program, '..', name));
    const args = ['--input-type=module', '-e', updateUntilKilled, program, archive, `${step}`];
    const isKilled = await run(process.execPath, args, { cwd: import.meta.dirname }).then(
      () => false,
      (error) => error.signal === 'SIGKILL' || Promise.reject(error),
    );
    const started = isKilled ? await start(installation) : undefined;

    const installer = new VersionedInstaller(program, noRelaunch);
    await installer.removeLeftovers();
    const staged = await installer.stage(archive, '2.0.0');
    installer.install({ version: '2.0.0', file: archive, folder: staged }, { relaunches: false });
    expect(await start(installation), `step ${step}`).toBe('2.0.0 2.0.0');
    expect(readdirSync(join(program, '..'))).toEqual(['0.2.0', '1.0.0', '2.0.0']);
    return started;
  }

  const outcomes: (string | undefined)[] = [];
  while (!outcomes.includes(undefined)) {
    const steps = [1, 2, 3, 4].map((offset) => outcomes.length + offset);
    outcomes.push(...(await Promise.all(steps.map(killAt))));
  }
  expect([...new Set(outcomes)]).toEqual(['1.0.0 1.0.0', '2.0.0 2.0.0', undefined]);
});

test('an archive that holds another version than the feed names is refused', async () => {
  const archive = await releaseTinyVersion(join(folder, 'release'), '0.9.0');
  const { program } = createTinyInstallation(folder, '1.0.0');
  await expect(new VersionedInstaller(program, noRelaunch).stage(archive, '2.0.0')).rejects.toThrow(
    'does not contain version 2.0.0',
  );
  expect(readdirSync(join(program, '..'))).toEqual(['1.0.0']);
});

test('the launcher starts another version if the files of the current one are gone', async () => {
  const { installation, program } = createTinyInstallation(join(folder, 'gone'), '1.0.0');
  writeFileSync(join(installation, 'current'), '2.0.0\n');
  mkdirSync(join(program, '..', '2.0.0'));
  expect(await start(installation)).toBe('1.0.0 1.0.0');
});
