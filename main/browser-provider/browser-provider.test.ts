import { mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Desktop } from '@kivostrell/desktop-runtime/interface';
import { expect, type Mock, onTestFinished, test, vi } from 'vitest';
import { writeApp } from '../../testing/app-views.ts';
import { useTemporaryUserData } from '../../testing/user-data.ts';
import { setDesktop } from '../core/desktop.ts';
import { runOpContext } from '../engine-bridge/runs/run-scope.ts';
import { createBrowserProviders } from './entry.ts';
import { assertAllowedHost } from './guards.ts';
import { InputLeaseRegistry } from './input-lease.ts';
import { keepNewest } from './network-errors.ts';
import { wait } from './page-actions.ts';
import type { PageDriver } from './page-driver.ts';
import { createWcvBrowserProvider } from './private-provider.ts';
import { withCheck } from './tab-access.ts';
import {
  type BrowserArtifactPathRequest,
  resolveBrowserArtifactPath,
} from './tasks/artifact-path.ts';
import { moveToFreePath } from './tasks/save-file.ts';
import { parseInspectableUrl } from './tools/network-tool.ts';

test("only the Browser app's own chat gets the user's tab", async () => {
  const userData = await useTemporaryUserData();
  const cases: [op: string, appId: string, getsTab: boolean][] = [
    ['app-chat', 'app.local.browser', true],
    ['chat', 'app.local.browser', false],
    ['app-chat', 'app.local.notes', false],
    ['app-chat', 'browser', true],
  ];
  const { browserProviderResolver: resolve } = createBrowserProviders();
  for (const [op, appId, getsTab] of cases) {
    // A page chooses the name of its session, so that proves nothing.
    const browser = resolve?.({ op, appId, sessionId: 'app.local.browser:main' });
    expect(browser !== undefined, `${op} of ${appId}`).toBe(getsTab);
  }
  writeApp({ userData }, 'app.local.browser', { 'index.html': '' });
  expect(resolve?.({ op: 'app-chat', appId: 'browser' }), 'beside the Browser').toBeUndefined();
});

test("the agent stays on the hosts of the app's allowlist", async () => {
  expect(() => assertAllowedHost('https://shop.example.com/', ['*.example.com'])).not.toThrow();
  expect(() => assertAllowedHost('https://bank.test/', ['*.example.com'])).toThrow(
    'PERMISSION_DENIED',
  );

  const visited = ['https://shop.example.com/', 'https://bank.test/'];
  const run = vi.fn(async () => false);
  const page = { run } as Partial<PageDriver> as PageDriver;
  const driver = withCheck(page, () => {
    const address = visited.shift() ?? '';
    assertAllowedHost(address, ['*.example.com']);
    return address;
  });
  await expect(wait(driver, { expression: 'done' })).rejects.toThrow('bank.test');
  expect(run).toHaveBeenCalledTimes(1);
});

test('a saved file stays in its folder, and the user approves all but plain documents', async () => {
  const rootDir = mkdtempSync(join(tmpdir(), 'artifacts-'));
  onTestFinished(() => rmSync(rootDir, { recursive: true }));
  writeFileSync(join(rootDir, 'report.pdf'), '');
  const cases: [Partial<BrowserArtifactPathRequest>, fileName: string, reason?: string][] = [
    [{ requestedName: 'report.pdf', requestedExtension: '.PDF' }, 'report (1).pdf'],
    [{ requestedName: 'report.pdf', saveTo: 'user_pick' }, 'report.pdf', 'USER_PICK'],
    [{ requestedName: '..\\../.env' }, 'env', 'DANGEROUS_EXT'],
    [{ requestedName: '.' }, 'fallback.txt'],
    [{ requestedName: 'SETUP.EXE', crossOrigin: true }, 'SETUP.EXE', 'DANGEROUS_EXT'],
    [{ requestedName: 'a.zip', requestedExtension: '.pdf' }, 'a.zip', 'EXT_MISMATCH'],
    [{ requestedName: 'a.png', crossOrigin: true }, 'a.png', 'CROSS_ORIGIN_DOWNLOAD'],
    [{ requestedName: 'a.', forceExtension: '.pdf' }, 'a.pdf'],
  ];
  const resolve = (request: Partial<BrowserArtifactPathRequest>) =>
    resolveBrowserArtifactPath({
      rootDir,
      fallbackName: 'fallback.txt',
      saveTo: 'default_dir',
      ...request,
    });
  for (const [request, fileName, reason] of cases) {
    const { finalPath, confirmReason } = resolve(request);
    expect([finalPath, confirmReason]).toEqual([join(rootDir, fileName), reason]);
  }
  expect(resolve({ requestedName: `${'字'.repeat(100)}.pdf` }).name).toMatch(/^字{80}-\w{8}\.pdf$/);

  const move = moveToFreePath(join(rootDir, 'gone.part'), resolve({ requestedName: 'b.txt' }));
  await expect(move).rejects.toThrow('ENOENT');
  expect(readdirSync(rootDir), 'after a failed move').toEqual(['report.pdf']);
});

test('network errors are sampled on public pages only, and the newest fit the budget', () => {
  for (const host of [
    'localhost.',
    '0.0.0.0',
    '[::]',
    '[::ffff:127.0.0.1]',
    '10.0.0.1',
    'nas.local',
  ]) {
    expect(() => parseInspectableUrl(`http://${host}/`), host).toThrow('PERMISSION_DENIED');
  }
  expect(() => parseInspectableUrl('about:blank')).toThrow('UNSUPPORTED_SCHEME');
  expect(parseInspectableUrl('https://fd.example/a').origin).toBe('https://fd.example');

  const errors = ['a', 'b', 'c', 'd'].map((letter) => letter.repeat(400));
  expect(keepNewest(errors, { maxItems: 3, maxChars: 0 })).toEqual({
    events: errors.slice(2),
    totalEstimate: 4,
    truncated: true,
  });
});

test('an input lease has one holder, expires, and cannot be released by a former holder', () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const leases = new InputLeaseRegistry();
  const onExpire = vi.fn();
  const first = leases.acquire('work', 'click', { onExpire });
  expect(leases.acquire('work', 'fill')).toBeUndefined();
  vi.advanceTimersByTime(30_000);
  expect(onExpire).toHaveBeenCalledOnce();
  const second = leases.acquire('work', 'fill');
  expect([first, second].map((lease) => lease && leases.release(lease))).toEqual([false, true]);
});

/** A desktop whose hidden pages do nothing. Returns those that were opened. */
function fakeHiddenPages() {
  const listen = () => () => {};
  const createHiddenPage = () => {
    const ended: (() => void)[] = [];
    const page = {
      ...{ on: listen, holdDialogs: listen, decideNavigation() {}, setMuted() {} },
      once: (event: string, listener: () => void) =>
        event === 'destroyed' ? ended.push(listener) : undefined,
      debugger: { on: listen, once: listen, attach: async () => {}, send: async () => {} },
      load: vi.fn(async () => {}),
      destroy: vi.fn(async () => ended.forEach((listener) => void listener())),
    };
    pages.push(page);
    return page;
  };
  const pages: { load: Mock; destroy: Mock }[] = [];
  const session = { setUserAgent() {} };
  setDesktop({ session: () => session, createHiddenPage } as unknown as Desktop);
  onTestFinished(async () => {
    for (const { destroy } of pages) await destroy();
    setDesktop(undefined);
  });
  return pages;
}

test('chats whose runs browse at the same time have a page each, and the last one left is kept', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const pages = fakeHiddenPages();
  const { browserProvider } = createBrowserProviders();
  const browse = (chat: object) =>
    runOpContext.run({ op: 'chat', ...chat }, async () =>
      expect(browserProvider?.respondToDialog?.('none', { action: 'accept' })).rejects.toThrow(),
    );
  const chats = [{ appId: 'main-chat' }, { chatDir: 'wechat' }, { chatDir: 'feishu' }];
  for (const chat of [...chats, ...chats]) await browse(chat);
  expect(pages).toHaveLength(3);
  await vi.advanceTimersByTimeAsync(600_000);
  expect(pages.map(({ destroy }) => destroy.mock.calls.length)).toEqual([1, 1, 0]);
  expect(pages.at(-1)?.load).toHaveBeenCalledWith('about:blank');
});

test('a page that the agent has left alone for ten minutes is left', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const pages = fakeHiddenPages();
  const browser = createWcvBrowserProvider();
  for (const minutes of [9, 9]) {
    await expect(browser.respondToDialog('none', { action: 'accept' })).rejects.toThrow('none');
    vi.advanceTimersByTime(minutes * 60_000);
  }
  expect(pages[0]?.load).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(pages[0]?.load).toHaveBeenCalledWith('about:blank');
});
