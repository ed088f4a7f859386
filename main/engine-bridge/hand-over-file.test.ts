import { mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { only, openEngine } from '../../testing/engine-home.ts';
import type { ModelTurn } from '../../testing/model-server.ts';
import { useTemporaryUserData } from '../../testing/user-data.ts';
import { handOverFile } from './hand-over-file.ts';
import { storeUpload } from './uploads/uploads.ts';

test('a copy makes way only for its own new version, also after a restart, and never once the user has changed it', async () => {
  const folder = await useTemporaryUserData();
  const documents = join(folder, 'Documents');
  vi.stubEnv('XDG_DOCUMENTS_DIR', documents);
  mkdirSync(documents);
  const turns: ModelTurn[] = [];
  const open = () => openEngine(() => turns.shift() ?? {}, { handOverFile }, folder);
  let agent = await open();
  onTestFinished(() => agent.close());
  const write = async (content: string, replaces?: string, path = 'Letter.txt') => {
    const write = { name: 'write_file', input: { path, content } };
    turns.push({ tools: [write, { name: 'send_file', input: { path, replaces } }] }, { text: '' });
    const [sent] = only(await agent.say('A letter, please', { op: 'chat' }), 'file');
    return sent?.filePath ?? '';
  };
  const first = await write('Dear Ms Novak');
  expect(await write('Dear Ms Novak!', first)).toBe(first);
  await agent.engine.dispose();
  await agent.server.close();
  agent = await open();
  expect(await write('Dear Ms Novak!!', first)).toBe(first);
  const mark = join(documents, '.~lock.Letter.txt#');
  writeFileSync(mark, '');
  const beside = await write('Dear Ms Novak, see above', first);
  expect(beside, 'the user has it open, and would save over the new version').not.toBe(first);
  for (const path of [mark, beside]) rmSync(path);
  await write('Dear Mr Huber');
  await write('%PDF', first, 'Letter.pdf');
  writeFileSync(first, 'Dear Ms Novak! By hand.');
  await write('Dear Ms Novak, again', first);
  const texts = readdirSync(documents).map((name) => readFileSync(join(documents, name), 'utf8'));
  expect(texts.toSorted()).toEqual([
    '%PDF',
    'Dear Mr Huber',
    'Dear Ms Novak! By hand.',
    'Dear Ms Novak, again',
  ]);
  renameSync(first, join(folder, 'Novak.txt'));
  await write('Dear Ms Novak, once more', first);
  expect(JSON.stringify(agent.server.requests.at(-1)?.body)).toContain('was no longer there');

  // The user's files have come to another computer.
  const original = await write('Dear Ms Lang', undefined, 'Lang.txt');
  const newDocuments = join(folder, 'ann', 'Documents');
  mkdirSync(join(folder, 'ann'));
  renameSync(documents, newDocuments);
  vi.stubEnv('XDG_DOCUMENTS_DIR', newDocuments);
  const moved = join(newDocuments, 'Lang.txt');
  expect(await write('Dear Ms Lang!', moved, 'Lang.txt')).toBe(moved);
  const plain = (text: string) => text.replaceAll('\\', '');
  const asked = JSON.stringify(agent.server.requests.at(-1)?.body);
  expect(plain(asked)).toContain(plain(`"${original}" is now "${moved}"`));
});

test('the user also finds at the desktop what the agent has made for them by phone', async () => {
  const folder = await useTemporaryUserData();
  const documents = join(folder, 'Documents');
  vi.stubEnv('XDG_DOCUMENTS_DIR', documents);
  const received = 'uploads/inbound/1a2b3c4d-plan.txt';
  const tools = ['quote.txt', received, 'team.txt'].map((path) => [
    { name: 'write_file', input: { path, content: path } },
    { name: 'send_file', input: { path } },
  ]);
  const turns: ModelTurn[] = tools.flatMap((tools) => [{ tools }, { text: 'Here it is' }]);
  const agent = await openEngine(() => turns.shift() ?? {}, { handOverFile }, folder);
  onTestFinished(() => agent.close());
  const byPhone = { op: 'chat', askAtDesktop: async () => undefined } as const;
  await agent.say('A quote, please', byPhone);
  const [returned] = only(await agent.say('My plan again, please', byPhone), 'file');
  expect(returned?.filePath, 'its place tells its name').toContain(received);
  await agent.say('The same for my team', { ...byPhone, hasOtherReaders: true });
  expect(readdirSync(documents)).toEqual(['quote.txt']);
});

test('Excel can tell the letters of a table', async () => {
  const folder = await useTemporaryUserData();
  vi.stubEnv('XDG_DOCUMENTS_DIR', join(folder, 'Documents'));
  const original = join(folder, 'März.csv');
  let copy = '';
  const bytesOf = async (content: string | Buffer) => {
    writeFileSync(original, content);
    copy = await handOverFile(original, copy);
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
  expect(await handOverFile(filePath)).toBe(join(folder, 'Documents', '売上 März.csv'));
});
