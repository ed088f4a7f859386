import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { isReallyWithin } from './path-containment.ts';

test('a path is inside a folder only if its symbolic links lead there too', () => {
  const base = mkdtempSync(join(tmpdir(), 'containment-'));
  onTestFinished(() => rmSync(base, { recursive: true }));
  mkdirSync(join(base, 'root/sub'), { recursive: true });
  mkdirSync(join(base, 'root-other'));
  writeFileSync(join(base, 'root/file'), '');
  const links = {
    alias: 'root',
    'root/in': 'sub',
    'root/out': '../root-other',
    'root/dangling-in': 'sub/new',
    'root/dangling-out': '../new',
    'root/dangling-up': 'out/../new',
    'root/loop': 'loop',
  };
  for (const [name, target] of Object.entries(links)) {
    symlinkSync(target, join(base, name), 'junction');
  }

  const cases: [root: string, path: string, isInside: boolean][] = [
    ['root', 'root', true],
    ['root', 'root/..new/deep/file', true],
    ['root', 'root/file/below', true],
    ['root', 'root/in/new', true],
    ['root', 'root/dangling-in', true],
    ['alias', 'root/file', true],
    ['missing', 'missing/new', true],
    ['root', 'root-other', false],
    ['root', 'root/out', false],
    ['root', 'root/out/new/deep', false],
    ['root', 'root/dangling-out', false],
    ['root', 'root/dangling-up', false],
    ['root', 'root/loop/x', false],
  ];
  for (const [root, path, isInside] of cases) {
    expect(isReallyWithin(join(base, root), join(base, path)), path).toBe(isInside);
  }
});
