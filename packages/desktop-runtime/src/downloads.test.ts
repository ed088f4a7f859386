import { EventEmitter } from 'node:events';
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import type { ProtocolSession } from './browser/protocol.ts';
import { watchDownloads } from './downloads.ts';
import type { Download, Page } from './interface.ts';

test('a download replaces only what was there when the user began it', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'downloads-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const path = join(folder, 'offer.tar.pdf');
  const browser = Object.assign(new EventEmitter(), { send: async () => {}, post: () => {} });
  const ends: Promise<unknown>[] = [];
  const placeDownload = async (download: Download) => {
    ends.push(new Promise((resolve) => download.once('done', resolve)));
    return path;
  };
  const page = { session: { placeDownload } } as unknown as Page;
  await watchDownloads(browser as unknown as ProtocolSession, join(folder, 'staging'), () => page);
  const load = async (guid: string, meanwhile = () => {}) => {
    browser.emit('Browser.downloadWillBegin', {
      guid,
      url: '',
      frameId: '',
      suggestedFilename: '',
    });
    await new Promise(setImmediate);
    meanwhile();
    const filePath = join(folder, guid);
    writeFileSync(filePath, guid);
    browser.emit('Browser.downloadProgress', { guid, state: 'completed', filePath });
    return ends.at(-1);
  };
  const numbered = join(folder, 'offer.tar (1).pdf');
  const saveAnother = () => writeFileSync(path, 'of another program');
  expect(await load('first', saveAnother)).toEqual({ state: 'completed', path: numbered });
  expect(readFileSync(path, 'utf8')).toBe('of another program');
  expect(await load('second')).toEqual({ state: 'completed', path });
  expect(readdirSync(folder)).toEqual(['offer.tar (1).pdf', 'offer.tar.pdf']);
});
