import type { Session } from '@kivostrell/desktop-runtime/interface';
import { expect, test, vi } from 'vitest';
import { useTemporaryUserData } from '../../testing/user-data.ts';
import { storeAnswer } from '../app-access/answers.ts';
import type { AppViewEntry } from '../app-views/view-entry.ts';
import { findTabGroup, registerBrowserApp } from './registry.ts';

test('of two apps that share a partition, neither gets the rights of the other, and only a declaration brings tabs', async () => {
  await useTemporaryUserData();
  vi.spyOn(console, 'warn').mockReturnValue();
  let decide: Parameters<Session['handlePermissions']>[0] = () => false;
  const session = {
    partition: 'persist:browser-default',
    handlePermissions: (handler) => (decide = handler),
    setUserAgent: () => {},
    handleDownloads: () => {},
  } as Partial<Session>;
  const open = (appId: string, capabilities: string[]) => {
    const page = { session, setShortcuts: () => {}, on: () => () => {} };
    const config = { partition_id: 'browser-default' };
    registerBrowserApp({ appId, page } as never as AppViewEntry, {
      capabilities,
      webview_config: config,
    });
    return () => decide({ page: page as never, permission: 'geolocation', url: '' });
  };
  const ask = [open('app.local.plain', ['fullscreen']), open('app.local.maps', ['geolocation'])];
  expect(ask.map((locate) => locate())).toEqual([false, true]);

  storeAnswer('app.local.tabs', 'host.embedded_webview', true);
  open('app.local.tabs', ['host.embedded_webview']);
  const hasTabs = (appId: string) => findTabGroup(appId) !== undefined;
  expect([hasTabs('app.local.plain'), hasTabs('app.local.tabs')]).toEqual([false, true]);
});
