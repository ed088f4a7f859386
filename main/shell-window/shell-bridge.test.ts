import { runInNewContext } from 'node:vm';
import { expect, test } from 'vitest';
import { type DesktopApi, desktopApiTable } from '../../contracts/ipc/desktop-api.ts';
import { installShellBridge } from './shell-bridge.ts';

test('a failed mode switch is announced with its reason, and rejects with its own error', async () => {
  const details: unknown[] = [];
  const dispatchEvent = (event: CustomEvent) => details.push(event.detail);
  // As in a page: from its source text, without access to this module's imports.
  const globals = { Error, CustomEvent, dispatchEvent, setTimeout };
  const install = runInNewContext(`(${installShellBridge})`, globals);
  const exposed: Record<string, DesktopApi> = {};
  install(
    {
      address: 'shell',
      call: () => Promise.reject(new Error('disk full')),
      expose: (name: string, value: DesktopApi) => Object.assign(exposed, { [name]: value }),
    },
    { table: desktopApiTable, values: {}, addresses: ['shell'] },
  );

  await expect(exposed.desktopAPI?.appBranch?.switchMode?.('notes', 'main')).rejects.toThrow(
    'disk full',
  );
  expect(details).toEqual([
    { appId: 'notes', mode: 'main' },
    { appId: 'notes', mode: 'main', ok: false, reason: 'disk full' },
  ]);
});
