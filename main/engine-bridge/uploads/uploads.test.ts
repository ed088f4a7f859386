import { mkdirSync, readFileSync, statSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { SessionStore } from '@kivostrell/kivoagent/sessions/session-store';
import { beforeEach, expect, test } from 'vitest';
import { MAIN_CHAT_APP_ID } from '../../../contracts/engine/vocabulary.ts';
import { useTemporaryUserData } from '../../../testing/user-data.ts';
import { getShellStorage } from '../../core/shell-storage.ts';
import { getKivoAgentSessionDir, getRunDir } from '../engine-folders.ts';
import { readImages, sniffImage } from './image-ingress.ts';
import { relocateUploadedFiles } from './relocate-uploads.ts';
import { removeUnnamedUploads, withoutOrphans } from './unnamed-uploads.ts';
import { canonicalUploadFileName } from './upload-names.ts';
import { findUpload, getUploadsDir, storeUpload } from './uploads.ts';

let folder: string;
beforeEach(async () => {
  folder = await useTemporaryUserData();
});
const base64 = (text: string) => Buffer.from(text, 'latin1').toString('base64');
const png = '\x89PNG\r\n\x1a\nrest';

test('an upload keeps its display name and gets a file name that is safe everywhere', () => {
  const cases: [string, string, string][] = [
    ['C:\\My Files\\Résumé Final.PDF', 'Résumé Final.PDF', '7-resume-final.pdf'],
    ['季度报告.xlsx', '季度报告.xlsx', '7-upload.xlsx'],
    ['../../a..b.txt', 'a_b.txt', '7-a-b.txt'],
    ['archive.tar.gz', 'archive.tar.gz', '7-archive-tar.gz'],
    ['.env', '.env', '7-env'],
  ];
  for (const [given, originalName, safeFileName] of cases) {
    expect(canonicalUploadFileName(given, 7)).toEqual({ originalName, safeFileName });
  }
  expect(canonicalUploadFileName('folder/')).toBeUndefined();
});

test('uploads with the same name coexist, and the latest is found', async () => {
  const stored = await Promise.all(
    ['one', 'two', 'six'].map((text) => storeUpload('a.txt', base64(text))),
  );
  expect(new Set(stored.map(({ filePath }) => filePath)).size).toBe(3);
  await storeUpload('a.txt', base64('three'));
  const latest = await findUpload('a.txt', 5);
  expect(readFileSync(latest.filePath, 'utf8')).toBe('three');
  await expect(findUpload('a.txt', 4)).rejects.toThrow('not_found');
  await expect(storeUpload('big', 'A'.repeat(70_000_000))).rejects.toThrow(
    'File too large (~50.1 MB). Max 50 MB.',
  );
});

test('an attached file lives as long as a conversation that names it', async () => {
  const modifiedMs = Date.UTC(1999, 7, 11);
  const [read, notCopied, shown] = await Promise.all(
    ['read', 'not-copied', 'shown', 'unsent'].map((name) =>
      storeUpload(`${name}.csv`, base64(name), modifiedMs),
    ),
  );
  const message = { id: 'm', attachment: { path: shown?.filePath } };
  const change = { chat: 'kivoagent-1', first: 0, from: 0, messages: [JSON.stringify(message)] };
  getShellStorage().save([change]);

  const chatDir = getRunDir(MAIN_CHAT_APP_ID);
  const relocated = await relocateUploadedFiles(`Sum up ${read?.filePath}`, chatDir);
  expect(statSync(join(chatDir, 'uploads', read?.safeFileName ?? '')).mtimeMs).toBe(modifiedMs);
  await removeUnnamedUploads();
  const text = `${relocated} and ${notCopied?.filePath}`;
  const sessions = new SessionStore(getKivoAgentSessionDir());
  const conversations = [1, 2].map(() => sessions.create(MAIN_CHAT_APP_ID));
  for (const id of conversations) {
    await sessions.append(MAIN_CHAT_APP_ID, id, [
      { role: 'user', content: [{ type: 'text', text }] },
    ]);
  }
  const [uploads, copies] = [getUploadsDir(), join(chatDir, 'uploads')];
  const lastWeek = Date.now() / 1000 - 7 * 24 * 3600;
  for (const folder of [uploads, copies]) {
    for (const name of await readdir(folder)) utimesSync(join(folder, name), lastWeek, lastWeek);
  }
  const left = async () =>
    [...(await readdir(uploads)), ...(await readdir(copies))]
      .filter((name) => name.endsWith('.csv'))
      .sort();
  const all = [read, notCopied, shown].map((file) => file?.safeFileName).sort();

  await removeUnnamedUploads();
  expect(await left()).toEqual(all);
  for (const [id, names] of [
    [conversations[0], all],
    [conversations[1], [shown?.safeFileName]],
  ] as const) {
    await withoutOrphans(async () => sessions.delete(MAIN_CHAT_APP_ID, id ?? ''));
    expect(await left()).toEqual(names);
  }
});

test("files named in a message are copied to the agent's folder, but links are not", async () => {
  const { filePath, safeFileName } = await storeUpload('a.txt', base64('text'));
  const secret = join(folder, 'secret');
  const link = join(getUploadsDir(), 'link.txt');
  writeFileSync(secret, 'key');
  symlinkSync(secret, link);
  const appDir = join(folder, 'app');
  const message = `Look at ${filePath} and ${link}.`;
  expect(await relocateUploadedFiles(message, appDir)).toBe(
    `Look at uploads/${safeFileName} and ${link}.`,
  );
  expect((await readdir(join(appDir, 'uploads'))).sort()).toEqual([
    safeFileName,
    `${safeFileName}.upload.json`,
  ]);
});

test('images are detected by content and read only from attachment folders', async () => {
  const { filePath } = await storeUpload('a.txt', base64(png));
  const { filePath: text } = await storeUpload('b.png', base64('no image'));
  expect(await sniffImage(`file://${filePath}`)).toEqual({ isImage: true, mediaType: 'image/png' });
  expect(await sniffImage(text)).toEqual({ isImage: false });

  const link = join(getUploadsDir(), 'link');
  mkdirSync(link);
  symlinkSync('/etc/hostname', join(link, 'out'));
  const outside = { error: 'path outside allowed roots', reason: 'read_error' };
  const paths = [filePath, '/etc/hostname', join(link, 'out'), join(folder, 'missing'), text];
  expect(await readImages({ paths, mediaTypes: ['image/png'], maxRawBytes: png.length })).toEqual([
    { base64: base64(png), mediaType: 'image/png', size_bytes: png.length },
    outside,
    outside,
    { error: expect.stringContaining('ENOENT'), reason: 'read_error' },
    { base64: base64('no image'), mediaType: 'image/png', size_bytes: 8 },
  ]);
  const [tooLarge] = await readImages({ paths: [filePath], mediaTypes: [], maxRawBytes: 3 });
  expect(tooLarge).toEqual({ error: `image too large: ${png.length} > 3`, reason: 'too_large' });
});
