import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { sha256 } from '../testing/sample-package.ts';
import { useTemporaryUserData } from '../testing/user-data.ts';
import { processArtefact, scrcpyArtefact } from './fetch-native.ts';

test('a download is installed only if it matches a real pin', async () => {
  vi.spyOn(console, 'error').mockReturnValue();
  vi.spyOn(console, 'log').mockReturnValue();
  const root = await useTemporaryUserData();
  mkdirSync(join(root, '.cache'));
  writeFileSync(join(root, '.cache', 'linux-x64__tool'), 'content');
  const install = (pin: string) =>
    processArtefact(
      { ...scrcpyArtefact(), url: 'https://site.invalid/tool', sha256: pin },
      'linux-x64',
      root,
    );
  const installed = join(root, 'linux-x64', 'scrcpy-server.jar');

  expect(await install('PLACEHOLDER_SHA256')).toBe(false);
  await expect(install('0'.repeat(64))).rejects.toThrow('SHA256 mismatch');
  expect(existsSync(installed)).toBe(false);
  expect(await install(sha256(Buffer.from('content')))).toBe(true);
  expect(readFileSync(installed, 'utf8')).toBe('content');
});
