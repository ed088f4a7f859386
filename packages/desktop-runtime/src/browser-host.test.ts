import { expect, onTestFinished, test } from 'vitest';
import type { BrowserExit } from './browser/browser-process.ts';
import { BrowserHost } from './browser-host.ts';
import type { Launch } from './launch.ts';
import { createCertificate } from './server/certificate.ts';
import { PortListener } from './server/port-listener.ts';

function fakeBrowser() {
  const exit = Promise.withResolvers<BrowserExit>();
  const browser = { on() {}, post() {}, send: async () => ({}) };
  const end = () => exit.resolve({ code: 0, signal: null });
  return { exited: exit.promise, answered: Promise.resolve(), connection: { browser }, end };
}

test('after a browser that could not be restarted, the next window tries again', async () => {
  const first = fakeBrowser();
  const restarts = [Promise.reject(new Error('being updated')), Promise.resolve(fakeBrowser())];
  restarts[0]?.catch(() => {});
  const launch = {
    options: {},
    schemes: [],
    siteId: 'a'.repeat(56),
    certificate: createCertificate('desktop.invalid'),
    compositorListener: new PortListener(),
    pageListener: new PortListener(),
    browser: Promise.resolve(first),
    startBrowser: () => restarts.shift(),
    end() {
      this.compositorListener.close();
      this.pageListener.close();
    },
  };
  const host = new BrowserHost(launch as unknown as Launch, {
    name: 'Test',
    icon: new URL('./compositor/icon.png', import.meta.url),
    server: { answer: () => new Response(), acceptFrame: () => undefined },
    firstCommands: () => [],
    onFirstWindow: async () => {},
    onProcessGone() {},
    onExit() {},
  });
  onTestFinished(() => host.end());
  await host.start();
  first.end();
  await first.exited;
  await expect(host.start()).rejects.toThrow('being updated');
  await host.start();
  expect(restarts).toEqual([]);
});
