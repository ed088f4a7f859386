import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { findUserFolder } from './user-folders.ts';

test.runIf(process.platform === 'linux')(
  "the desktop is found under its translated name, and in Windows' OneDrive",
  () => {
    const home = mkdtempSync(join(tmpdir(), 'home-'));
    onTestFinished(() => {
      vi.unstubAllEnvs();
      rmSync(home, { recursive: true });
    });
    for (const name of ['XDG_DESKTOP_DIR', 'XDG_CONFIG_HOME', 'OneDrive']) vi.stubEnv(name, '');
    vi.stubEnv('HOME', home);
    expect(findUserFolder('desktop')).toBe(join(home, 'Desktop'));

    mkdirSync(join(home, 'OneDrive', '桌面'), { recursive: true });
    vi.stubEnv('OneDrive', join(home, 'OneDrive'));
    expect(findUserFolder('desktop')).toBe(join(home, 'OneDrive', '桌面'));
    expect(findUserFolder('documents')).toBe(join(home, 'Documents'));

    mkdirSync(join(home, '.config'));
    writeFileSync(join(home, '.config', 'user-dirs.dirs'), 'XDG_DESKTOP_DIR="$HOME/桌面"\n');
    expect(findUserFolder('desktop')).toBe(join(home, '桌面'));
  },
);
