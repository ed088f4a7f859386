import { chmodSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { fakeProcess } from '../../../../testing/fake-tools.ts';
import { openWithSystem, showInFolder } from './open-external.ts';

test('Windows Explorer gets addresses and paths in quotes, without which it splits them', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'explorer-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const [program, calls] = [join(folder, 'explorer.exe'), join(folder, 'calls')];
  writeFileSync(program, `#!/bin/sh\nprintf '%s\\n' "$*" >> '${calls}'\nexit 1\n`);
  chmodSync(program, 0o755);
  vi.stubEnv('PATH', `${folder}:${process.env.PATH}`);
  fakeProcess({ platform: 'win32' });

  expect(await openWithSystem('https://a.test/?q=1,2&r="')).toBe('');
  await showInFolder('C:\\My files\\a, b.txt');
  expect(readFileSync(calls, 'utf8').trim().split('\n')).toEqual([
    '"https://a.test/?q=1,2&r=%22"',
    '/select,"C:\\My files\\a, b.txt"',
  ]);
});
