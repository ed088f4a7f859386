import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { useTemporaryUserData } from '../../testing/user-data.ts';
import { handOverFile } from './hand-over-file.ts';

test('a copy makes way only for its own new version, and never once the user has changed it', async () => {
  const folder = await useTemporaryUserData();
  const documents = join(folder, 'Documents');
  vi.stubEnv('XDG_DOCUMENTS_DIR', documents);
  mkdirSync(documents);
  const write = (text: string, earlierCopy?: string, conversation = 'one', name = 'Letter.txt') => {
    const original = join(folder, name);
    writeFileSync(original, text);
    return handOverFile(original, conversation, earlierCopy);
  };
  const first = await write('Dear Ms Novak');
  expect(await write('Dear Ms Novak!', first)).toBe(first);
  await write('Dear Mr Huber');
  await write('Dear Ms Horak', first, 'two');
  await write('%PDF', first, 'one', 'Letter.pdf');
  writeFileSync(first, 'Dear Ms Novak! By hand.');
  await write('Dear Ms Novak, again', first);
  const texts = readdirSync(documents).map((name) => readFileSync(join(documents, name), 'utf8'));
  expect(texts.toSorted()).toEqual([
    '%PDF',
    'Dear Mr Huber',
    'Dear Ms Horak',
    'Dear Ms Novak! By hand.',
    'Dear Ms Novak, again',
  ]);
});
