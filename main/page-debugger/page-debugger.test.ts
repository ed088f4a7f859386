import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { startDesktop } from '@kivostrell/desktop-runtime';
import { expect, onTestFinished, test } from 'vitest';
import { acquireDebugger } from './attachment.ts';
import { withCdpSession } from './cdp-session.ts';
import { withBrowserTabQueue } from './tab-queue.ts';

test('sessions share one attachment, time out, and recover from a dropped one', async () => {
  const profileFolder = mkdtempSync(join(tmpdir(), 'page-debugger-'));
  const messages = { call: () => {}, send: () => {} };
  const desktop = startDesktop({
    name: 'Test',
    headless: true,
    profileFolder,
    exit: () => {},
    messages,
  });
  onTestFinished(async () => {
    await desktop.quit();
    rmSync(profileFolder, { recursive: true, force: true, maxRetries: 5 });
  });
  const { page } = desktop.createWindow({});
  await page.loadHtml('');
  const evaluate = (expression: string) =>
    ['Runtime.evaluate', { expression, awaitPromise: true }] as const;

  const release = await acquireDebugger(page);
  const stuck = withCdpSession(page, { timeoutMs: 100 }, (session) =>
    session.send(...evaluate('new Promise(() => {})')),
  );
  await expect(stuck).rejects.toThrow(/^TIMEOUT/);
  expect(page.debugger.isAttached).toBe(true);
  release();
  expect(page.debugger.isAttached).toBe(false);

  const recoveries: string[] = [];
  const reply = await withCdpSession(
    page,
    { onAttachRecovery: (reason) => recoveries.push(reason) },
    async (session) => {
      const pending = session.send(
        ...evaluate('window.wasSent ? 7 : (wasSent = new Promise(() => {}))'),
      );
      await expect.poll(() => page.run('"wasSent" in window')).toBe(true);
      await page.debugger.detach();
      return pending;
    },
  );
  expect([reply, recoveries, page.debugger.isAttached]).toMatchObject([
    { result: { value: 7 } },
    ['cdp-command-reattach'],
    false,
  ]);
});

test('an aborted item never runs, and lets no later one overtake the running item', async () => {
  const ran: string[] = [];
  const first = Promise.withResolvers<void>();
  const controller = new AbortController();
  const running = withBrowserTabQueue('tab', () => first.promise);
  const aborted = withBrowserTabQueue('tab', async () => ran.push('aborted'), controller);
  const last = withBrowserTabQueue('tab', async () => ran.push('last'));
  controller.abort();
  await expect(aborted).rejects.toThrow(/^TOOL_ABORTED/);
  await withBrowserTabQueue('other', async () => ran.push('other'));
  first.reject(new Error('failed'));
  await Promise.all([expect(running).rejects.toThrow('failed'), last]);
  expect(ran).toEqual(['other', 'last']);
});
