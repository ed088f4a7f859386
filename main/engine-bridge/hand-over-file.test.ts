import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { useTemporaryUserData } from '../../testing/user-data.ts';
import { handOverFile } from './hand-over-file.ts';

test('a letter is written anew only for the same conversation, and never over what the user has changed', async () => {
  const folder = await useTemporaryUserData();
  const documents = join(folder, 'Documents');
  vi.stubEnv('XDG_DOCUMENTS_DIR', documents);
  mkdirSync(documents);
  const original = join(folder, 'Letter.txt');
  const write = async (text: string, conversation: string) => {
    writeFileSync(original, text);
    return handOverFile(original, conversation);
  };
  const first = await write('Dear Ms Novak', 'one');
  expect(await write('Dear Ms Novak!', 'one')).toBe(first);
  await write('Dear Mr Huber', 'two');
  writeFileSync(first, 'Dear Ms Novak! By hand.');
  await write('Dear Ms Novak, again', 'one');
  const texts = readdirSync(documents).map((name) => readFileSync(join(documents, name), 'utf8'));
  expect(texts.toSorted()).toEqual([
    'Dear Mr Huber',
    'Dear Ms Novak! By hand.',
    'Dear Ms Novak, again',
  ]);
});
