import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import type { DesktopApi } from '../../contracts/ipc/desktop-api.ts';
import { type OpenDesktop, openDesktop } from '../desktop-driver.ts';

let desktop: OpenDesktop;
beforeAll(async () => {
  desktop = await openDesktop();
});
afterAll(() => desktop?.close());

test('the shell page writes an app, merges it, and discards an edit', async () => {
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

test('a program that is killed in the middle of a merge completes it at the next start', async () => {
  const appId = 'app.local.large';
  const copy = (mode: string) => join(desktop.userData, 'apps', appId, mode);
  const ask = (member: 'mergeBranch' | 'getMode') =>
    desktop.shell.evaluate(
      async ([name, id]): Promise<unknown> => {
        const { desktopAPI } = window as unknown as { desktopAPI: DesktopApi };
        return desktopAPI.appBranch?.[name]?.(id);
      },
      [member, appId] as const,
    );
  await desktop.call('appHtmlWrite', appId, 'first');
  // Enough files to catch the merge in progress.
  for (let number = 0; number < 1000; number++) {
    writeFileSync(join(copy('branch'), `${number}.txt`), `${number}`);
  }
  await ask('mergeBranch');
  const isCaught = () => !existsSync(copy('branch'));
  let text = 'second';
  // On a busy machine, a merge can be over before this process has looked, so repeat it.
  do {
    desktop.program.kill('SIGCONT');
    text += ' text';
    await desktop.call('appHtmlWrite', appId, text);
    let isMerged = false;
    ask('mergeBranch')
      .catch(() => {})
      .finally(() => {
        isMerged = true;
      });
    await vi.waitUntil(() => isMerged || isCaught(), { interval: 1 });
    desktop.program.kill('SIGSTOP');
  } while (!isCaught());
  desktop.program.kill('SIGKILL');
  const { home } = desktop;
  await desktop.close({ keepsHome: true });

  desktop = await openDesktop({ home });
  // The response waits for start-up recovery.
  await ask('getMode');
  for (const mode of ['main', 'branch']) {
    expect(readFileSync(join(copy(mode), 'index.html'), 'utf8')).toBe(text);
    expect(readdirSync(copy(mode))).toHaveLength(1001);
  }
  expect(desktop.output()).toContain('finished an interrupted merge');
});
