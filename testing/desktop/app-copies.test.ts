import { afterAll, beforeAll, expect, test } from 'vitest';
import type { DesktopApi } from '../../contracts/ipc/desktop-api.ts';
import { type OpenDesktop, openDesktop } from '../desktop-driver.ts';

let desktop: OpenDesktop;
beforeAll(async () => {
  desktop = await openDesktop();
});
afterAll(() => desktop?.close());

test('the shell page writes an app, merges it, and throws an edit of it away', async () => {
  const seen = await desktop.shell.evaluate(async () => {
    const api = (window as unknown as { desktopAPI: Required<DesktopApi> }).desktopAPI;
    const copies = api.appBranch as Required<typeof api.appBranch>;
    const appId = 'app.local.notes';
    const events: unknown[] = [];
    for (const event of ['switching', 'switched']) {
      addEventListener(`kivostrell:app-branch-${event}`, ({ detail }: CustomEventInit) =>
        events.push([event, detail.mode]),
      );
    }
    const look = async () => [
      (await copies.getMode(appId))?.branchStatus,
      await api.appHtmlRead(appId),
    ];

    await api.appHtmlWrite(appId, 'first');
    const states = [await look()];
    await copies.mergeBranch(appId);
    await api.appHtmlWrite(appId, 'second');
    states.push(await look());
    await copies.switchMode(appId, 'branch');
    states.push(await look());
    await copies.discardBranch(appId);
    states.push(await look());
    await api.appHtmlDelete(appId);
    states.push(await look());
    return { states, events };
  });
  expect(seen).toEqual({
    states: [
      ['branch-only', 'first'],
      ['dirty', 'first'],
      ['dirty', 'second'],
      ['clean', 'first'],
      ['unknown', null],
    ],
    events: [
      ['switching', 'branch'],
      ['switched', 'branch'],
    ],
  });
});
