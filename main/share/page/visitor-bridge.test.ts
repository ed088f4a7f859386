import { runInNewContext } from 'node:vm';
import { expect, test } from 'vitest';
import { generateRuntimeScriptBlock } from '../../../contracts/page-runtime/state-runtime.ts';
import { isRecord } from '../../../contracts/records.ts';
import { buildAppBridge } from '../../app-bridge/page/script.ts';
import type { ShareCallError } from '../call-error.ts';
import type { VisitorStorage } from '../databases.ts';
import { invokeMethod } from '../rpc/methods.ts';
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

/** Without a `WebSocket`, the connection never opens. */
function openVisitorPage(WebSocket: unknown = class {}) {
  const page: Record<string, unknown> = {
    __KIVOSTRELL_SHARE_RPC: { wsUrl: 'ws://relay/code/__rpc', shareToken: 'token' },
    WebSocket,
    matchMedia: () => ({ matches: true, addEventListener: nothing }),
    document: {
      documentElement: { classList: { toggle: nothing } },
      querySelector: () => ({}),
    },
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

test('what a visitor changes as the connection breaks is saved once it is back, and counts once', async () => {
  const stored = new Map<string, unknown>([['__appState', { votes: 4 }]]);
  const storage = {
    get: (_: string, key: string) => structuredClone(stored.get(key) ?? null),
    set: (_: string, key: string, value: unknown) => stored.set(key, value),
  } as unknown as VisitorStorage;
  /** What becomes of the calls: all are answered, or the connection breaks before or after one. */
  let fate: 'answered' | 'unheard' | 'unanswered' = 'answered';
  const tooLarge = 'too large';
  class Socket {
    onopen = nothing;
    onclose: (event: object) => void = nothing;
    onmessage: (event: object) => void = nothing;
    close = nothing;
    constructor() {
      setImmediate(() => this.onopen());
    }
    send(envelope: string) {
      const { id, method, args } = JSON.parse(envelope);
      const reply: Record<string, unknown> = { id, error: null };
      const now = envelope.includes(tooLarge) ? 'unheard' : fate;
      fate = 'answered';
      try {
        const caller = { appId: 'a', sessionId: 's', storage };
        if (now !== 'unheard') reply.result = invokeMethod(method, args, caller);
      } catch (error) {
        reply.error = { code: (error as ShareCallError).code, message: '' };
      }
      const data = JSON.stringify(reply);
      setImmediate(() =>
        now === 'answered' ? this.onmessage({ data }) : this.onclose({ code: 1006 }),
      );
    }
  }
  const run = openVisitorPage(Socket);
  run(generateRuntimeScriptBlock().replace(/^<script>|<\/script>$/g, ''));
  await run('initState({ votes: 0 })');
  for (const [index, next] of (['unheard', 'unanswered'] as const).entries()) {
    fate = next;
    await run('mutateState(({ votes }) => ({ votes: votes + 1 }))');
    expect(stored.get('__appState'), next).toEqual({ votes: 5 + index });
  }
  fate = 'unheard';
  expect(await run('kivostrell.storage.set("draft", "x")')).toEqual({ ok: true });
  expect(await run('kivostrell.storage.get("draft")')).toEqual({ ok: true, value: 'x' });
  const refused = await run(`kivostrell.storage.set("draft", "${tooLarge}")`);
  expect(refused).toMatchObject({ __error: 'DISCONNECTED' });
});
