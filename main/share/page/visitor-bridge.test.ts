import { runInNewContext } from 'node:vm';
import { expect, test } from 'vitest';
import { isRecord } from '../../../contracts/records.ts';
import { buildAppBridge } from '../../app-bridge/page/script.ts';
import { renderRpcClientScript } from './rpc-client.ts';

const nothing = () => {};

function openDesktopPage(): unknown {
  const globals: Record<string, unknown> = {};
  const bridge = {
    address: 'kivostrell://apps/a/',
    call: async () => ({ ok: true }),
    expose(names: string | string[], value: unknown) {
      for (const name of [names].flat()) globals[name] = value;
    },
    ...{ send: nothing, on: () => nothing, dispatch: nothing },
  };
  const scope = { bridge, addEventListener: nothing, setTimeout, clearTimeout };
  runInNewContext(`(() => { ${buildAppBridge().source} })()`, scope);
  return globals.kivostrell;
}

/** The connection never opens. */
function openVisitorPage() {
  const page: Record<string, unknown> = {
    __KIVOSTRELL_SHARE_RPC: { wsUrl: 'ws://relay/code/__rpc', shareToken: 'token' },
    WebSocket: class {},
    matchMedia: () => ({ matches: true, addEventListener: nothing }),
    document: { documentElement: { classList: { toggle: nothing } } },
    navigator: { language: 'en' },
    location: { search: '' },
    addEventListener: nothing,
    ...{ crypto, btoa, setTimeout, clearTimeout },
  };
  page.window = page;
  const script = /<script>(.*)<\/script>/s.exec(renderRpcClientScript())?.[1] ?? '';
  runInNewContext(script, page);
  return (code: string) => runInNewContext(code, page);
}

function listFunctions(value: unknown, path = ''): string[] {
  if (typeof value === 'function') return [path];
  if (!isRecord(value)) return [];
  return Object.entries(value).flatMap(([name, member]) =>
    listFunctions(member, `${path}.${name}`),
  );
}

test("an app's script finds every member of the desktop's bridge in a visitor's page", async () => {
  const run = openVisitorPage();
  const offered = listFunctions(run('kivostrell'));
  const missing = listFunctions(openDesktopPage()).filter((path) => !offered.includes(path));
  expect(missing).toEqual([]);

  expect(run('kivostrell.lifecycle.onWake(() => {})()')).toBe(undefined);
  expect(run('kivostrell.getContext()')).toMatchObject({ locale: 'en', theme: { mode: 'dark' } });
  for (const call of ["db.query('SELECT 1')", 'browser.newTab()']) {
    expect(await run(`kivostrell.${call}`)).toMatchObject({ __error: 'SHARE_MODE_NOT_SUPPORTED' });
  }
});
