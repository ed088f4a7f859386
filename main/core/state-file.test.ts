import fs, { readdirSync, readFileSync } from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { join } from 'node:path';
import { replaceFileSync } from '@kivostrell/node-kit/atomic-write';
import { expect, onTestFinished, test, vi } from 'vitest';
import { isRecord } from '../../contracts/records.ts';
import { stopAtEveryFileOperation } from '../../testing/failing-files.ts';
import { useTemporaryUserData } from '../../testing/user-data.ts';
import { getUserDataDir } from './paths.ts';
import { readStateFile } from './state-file.ts';

test('what a state file held outlasts a read error and the next write', async () => {
  vi.spyOn(console, 'warn').mockReturnValue();
  const path = () => join(getUserDataDir(), 'state.json');
  const add = (more: object) =>
    replaceFileSync(path(), JSON.stringify({ ...readStateFile(path(), isRecord), ...more }));
  const stops = await stopAtEveryFileOperation({
    prepare: () => add({ first: 1 }),
    run: () => add({ second: 2 }),
    check() {
      const names = readdirSync(getUserDataDir());
      const texts = names.map((name) => readFileSync(join(getUserDataDir(), name), 'utf8'));
      expect(texts.join()).toContain('first');
    },
  });
  expect(stops).toBeGreaterThan(0);
});

test('on Windows a state file is in use again once a backup program has let go of it', async () => {
  const path = join(await useTemporaryUserData(), 'state.json');
  replaceFileSync(path, '{"first":1}');
  const platform = vi.spyOn(process, 'platform', 'get').mockReturnValue('win32');
  const reading = vi.spyOn(fs, 'readFileSync').mockImplementationOnce(() => {
    throw Object.assign(new Error('locked'), { code: 'EPERM' });
  });
  syncBuiltinESMExports();
  onTestFinished(() => {
    platform.mockRestore();
    reading.mockRestore();
    syncBuiltinESMExports();
  });
  expect(readStateFile(path, isRecord)).toEqual({ first: 1 });
});
