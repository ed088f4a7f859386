import { EventEmitter } from 'node:events';
import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Desktop, Download, Session } from '@kivostrell/desktop-runtime/interface';
import { expect, onTestFinished, test, vi } from 'vitest';
import { useTemporaryUserData } from '../../testing/user-data.ts';
import { getAppPermissions } from '../app-access/permission-store.ts';
import { addTrialCopy } from '../app-home/trial-copies.ts';
import { setDesktop } from '../core/desktop.ts';
import { getDownloadsFolder } from '../core/downloads-folder.ts';
import { normalizeCapabilities } from './app-manifest.ts';
import { chooseDownloadPath, reserveDownloadPath, sanitizeDownloadFilename } from './downloads.ts';
import { isSparseBitmapBlack } from './health/black-frame.ts';
import { openOutside } from './page/page-events.ts';
import { msUntilReady, noteLoads } from './page/readiness.ts';
import { isPermitted } from './permissions.ts';
import type { AppViewEntry } from './view-entry.ts';

test('a suggested download name becomes a plain file name', () => {
  const cases: [string, string | RegExp][] = [
    ['a/b\\\\c.txt', 'a_b_c.txt'],
    ['re:port?.pdf', 're_port_.pdf'],
    ['CON.txt', '_CON.txt'],
    ['COM1.tar.gz', 'COM1.tar.gz'],
    ['notes. . ', 'notes'],
    [`${'a'.repeat(250)}.pdf`, `${'a'.repeat(196)}.pdf`],
  ];
  for (const [suggested, name] of cases) expect(sanitizeDownloadFilename(suggested)).toBe(name);
  expect(sanitizeDownloadFilename('...')).toMatch(/^kivostrell-\d+$/);
});

test.runIf(process.platform === 'linux')(
  'downloads go to the folder that the user has set',
  async () => {
    const home = await useTemporaryUserData();
    for (const name of ['XDG_DOWNLOAD_DIR', 'XDG_CONFIG_HOME']) vi.stubEnv(name, '');
    vi.stubEnv('HOME', home);
    expect(getDownloadsFolder()).toBe(join(home, 'Downloads'));
    mkdirSync(join(home, '.config'));
    const cases = [
      ['$HOME/下载', join(home, '下载')],
      ['/data/in', '/data/in'],
      ['$HOME/', join(home, 'Downloads')],
      [home, join(home, 'Downloads')],
    ] as const;
    for (const [setting, folder] of cases) {
      const settings = `XDG_DESKTOP_DIR="$HOME/桌面"\nXDG_DOWNLOAD_DIR="${setting}"\n`;
      writeFileSync(join(home, '.config', 'user-dirs.dirs'), settings);
      expect(getDownloadsFolder()).toBe(folder);
    }
  },
);

test('the user learns of a download that failed, also if its folder cannot be made', async () => {
  const folder = join(await useTemporaryUserData(), 'Downloads');
  vi.stubEnv('XDG_DOWNLOAD_DIR', folder);
  const notify = vi.fn();
  setDesktop({ notify } as unknown as Desktop);
  onTestFinished(() => setDesktop(undefined));
  const start = (suggestedName: string) => {
    const download = Object.assign(new EventEmitter(), { suggestedName });
    const choose = () => chooseDownloadPath(download as unknown as Download, 'app.local.club');
    return { choose, end: (state: string) => download.emit('done', { state }) };
  };
  const [saved, lost, unplaced] = ['a.csv', 'b.csv', 'c.csv'].map(start);
  saved?.choose();
  lost?.choose();
  rmSync(folder, { recursive: true });
  writeFileSync(folder, '');
  expect(unplaced?.choose).toThrow();
  saved?.end('completed');
  lost?.end('failed');
  unplaced?.end('cancelled');
  await vi.waitFor(() => expect(notify).toHaveBeenCalledTimes(2));
  const bodies = notify.mock.calls.map(([{ body }]) => body.slice(0, 9));
  expect(bodies).toEqual(['b.csv is ', 'c.csv is ']);
});

test('a download with a long Chinese name can be stored, and keeps its type', async () => {
  vi.stubEnv('XDG_DOWNLOAD_DIR', await useTemporaryUserData());
  const download = { once: () => {} } as unknown as Download;
  const name = sanitizeDownloadFilename(`${'季度报告'.repeat(40)}.pdf`);
  const [path, second] = [name, name].map((one) => reserveDownloadPath(download, one, '[test]'));
  for (const one of [path, second]) writeFileSync(one ?? '', '');
  expect(path).toMatch(/告.*\.pdf$/);
  expect(second).toMatch(/ \(1\)\.pdf$/);
});

test("an app that opens links in a loop is cut off before it floods the user's browser", () => {
  vi.useFakeTimers({ toFake: ['Date', 'performance'] });
  onTestFinished(() => void vi.useRealTimers());
  vi.spyOn(console, 'warn').mockReturnValue();
  const openExternal = vi.fn(async () => {});
  setDesktop({ openExternal } as unknown as Desktop);
  onTestFinished(() => setDesktop(undefined));
  const open = () => openOutside('app.local.ads', 'mailto:a@b.example', 'link');
  for (let second = 0; second < 90; second++) {
    open();
    vi.advanceTimersByTime(1000);
  }
  expect(openExternal).toHaveBeenCalledTimes(10);
  vi.setSystemTime(Date.now() - 86_400_000);
  vi.advanceTimersByTime(30_000);
  open();
  expect(openExternal).toHaveBeenCalledTimes(11);
});

test('the user is told of a link that no program opens, once at a time', async () => {
  await useTemporaryUserData();
  vi.spyOn(console, 'warn').mockReturnValue();
  const message = vi.fn(async () => ({ button: 0, isChecked: false }));
  const openExternal = () => Promise.reject(new Error('OPEN_FAILED'));
  setDesktop({ openExternal, dialogs: { message } } as unknown as Desktop);
  onTestFinished(() => setDesktop(undefined));
  for (let count = 0; count < 2; count++) openOutside('app.local.club', 'tel:+4912', 'link');
  await vi.waitFor(() => expect(message).toHaveBeenCalled());
  expect(message.mock.calls).toEqual([
    [
      { message: 'No program on this computer has opened this link', detail: 'tel:+4912' },
      undefined,
    ],
  ]);
});

test('a frame is black below thirteen bright samples', () => {
  const frameWith = (samples: number) => new Uint8Array(64 * 64 * 4).fill(255, 0, samples * 64);
  expect([0, 12, 13].map((count) => isSparseBitmapBlack(frameWith(count)))).toEqual([
    true,
    true,
    false,
  ]);
  expect(isSparseBitmapBlack(new Uint8Array())).toBe(false);
});

test("media needs a declared capability, the app's own page, and no veto by the user", () => {
  const capabilities = normalizeCapabilities(['media_capture', 'unknown', 7, 'media_capture']);
  expect(capabilities).toEqual(['media_capture']);
  const entry = { appId: 'app.local.cam', capabilities };
  const located = { ...entry, capabilities: normalizeCapabilities(['location']) };
  const media = { permission: 'media', url: 'kivostrell://apps/app.local.cam/index.html' };
  expect(isPermitted(media, entry)).toBe(true);
  expect(isPermitted(media, undefined)).toBe(false);
  expect(isPermitted(media, { ...entry, capabilities: [] })).toBe(false);
  expect(isPermitted({ ...media, url: 'https://apps/app.local.cam/x' }, entry)).toBe(false);
  expect(isPermitted({ ...media, permission: 'geolocation' }, entry)).toBe(false);
  expect(isPermitted({ ...media, permission: 'geolocation' }, located)).toBe(true);
  getAppPermissions().set(entry.appId, 'media_capture', false);
  expect(isPermitted(media, entry)).toBe(false);
  const original = { appId: entry.appId, isOfBranch: false, newAppRequest: undefined };
  const { id } = addTrialCopy({ ...original, session: {} as Session });
  expect(isPermitted(media, { ...entry, appId: id })).toBe(false);
});

test('a loaded page takes calls soon, also after the clock was set back', () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  onTestFinished(() => void vi.useRealTimers());
  const entry = {} as AppViewEntry;
  noteLoads(entry).onLoadEnded?.();
  vi.setSystemTime(Date.now() - 8 * 3_600_000);
  expect(msUntilReady(entry)).toBeLessThanOrEqual(250);
});
