import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { useTemporaryUserData } from '../../testing/user-data.ts';
import { handOverFile } from './hand-over-file.ts';
import { storeUpload } from './uploads/uploads.ts';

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

test('Excel can tell the letters of a table', async () => {
  const folder = await useTemporaryUserData();
  vi.stubEnv('XDG_DOCUMENTS_DIR', join(folder, 'Documents'));
  const original = join(folder, 'März.csv');
  let copy = '';
  const bytesOf = async (content: string | Buffer) => {
    writeFileSync(original, content);
    copy = await handOverFile(original, 'one', copy);
    return readFileSync(copy);
  };
  const marked = Buffer.from('\ufeffKöln;1');
  expect(await bytesOf('Köln;1')).toEqual(marked);
  expect(await bytesOf(marked)).toEqual(marked);
  const old = Buffer.from('Köln;1', 'latin1');
  expect(await bytesOf(old)).toEqual(old);
});

test("an attached file comes back under the user's own name for it", async () => {
  const folder = await useTemporaryUserData();
  vi.stubEnv('XDG_DOCUMENTS_DIR', join(folder, 'Documents'));
  const { filePath } = await storeUpload('売上 März.csv', btoa('1;2'));
  expect(await handOverFile(filePath, 'one')).toBe(join(folder, 'Documents', '売上 März.csv'));
});
