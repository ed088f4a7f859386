import { setTimeout as sleep } from 'node:timers/promises';
import { runInNewContext } from 'node:vm';
import { CLOSE_REPLACED } from '@kivostrell/share-relay/protocol';
import { expect, test } from 'vitest';
import { generateRuntimeScriptBlock } from '../../../contracts/page-runtime/state-runtime.ts';
import { isRecord } from '../../../contracts/records.ts';
import { APP_STATE_KEY, REPLY_PART_MARK } from '../../../contracts/share/rpc.ts';
import { useTemporaryUserData } from '../../../testing/user-data.ts';
import { buildAppBridge } from '../../app-bridge/page/script.ts';
import type { ShareCallError } from '../call-error.ts';
import { VisitorStorage } from '../databases.ts';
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

const pageDocument = {
  documentElement: { classList: { toggle: nothing }, append: nothing },
  querySelector: () => ({}),
  createElement: () => ({ setAttribute: nothing, remove: nothing, style: {} }),
};

/** Without a `WebSocket`, the connection never opens. Time runs 100 times as fast. */
function openVisitorPage(
  WebSocket: unknown = class {
    close() {}
  },
  globals: object = {},
  config: object = {},
) {
  const page: Record<string, unknown> = {
    __KIVOSTRELL_SHARE_RPC: { wsUrl: 'ws://relay/code/__rpc', shareToken: 'token', ...config },
    WebSocket,
    matchMedia: () => ({ matches: true, addEventListener: nothing }),
    document: pageDocument,
    navigator: { language: 'en' },
    location: { search: '' },
    history: {},
    addEventListener: nothing,
    setTimeout: (run: () => void, ms: number) => setTimeout(run, ms / 100),
    ...{ crypto, btoa, clearTimeout, dispatchEvent: nothing, Event, TextEncoder },
    ...globals,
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
  expect(await run("kivostrell.storage.set('photos', 'x'.repeat(5e6))")).toMatchObject({
    __error: 'QUOTA_EXCEEDED',
  });
});

test('what a visitor changes as the connection breaks or the host is busy is saved, and counts once', async () => {
  await useTemporaryUserData();
  const storage = new VisitorStorage();
  storage.changeState('a', { to: { votes: 4 } });
  /**
   * What becomes of the next calls: the connection breaks before or after one, or goes silent
   * without breaking, or the host is too busy to answer in time. Another visitor votes meanwhile.
   * All others are answered.
   */
  let fates: ('answered' | 'unheard' | 'unanswered' | 'silent' | 'late')[] = [];
  let otherVotes = 0;
  const countVotes = () => (storage.getState('a').value as { votes: number }).votes;
  const voteAsOther = () => {
    storage.changeState('a', { to: { votes: countVotes() + 1 } });
    otherVotes++;
  };
  const tooLarge = 'too large';
  class Socket {
    onopen = nothing;
    onclose: (event: object) => void = nothing;
    onmessage: (event: object) => void = nothing;
    close = nothing;
    isSilent = false;
    constructor() {
      setImmediate(() => this.onopen());
    }
    send(envelope: string) {
      if (this.isSilent) return;
      const now = envelope.includes(tooLarge) ? 'unheard' : (fates.shift() ?? 'answered');
      this.isSilent = now === 'silent';
      if (this.isSilent) return;
      const { id, method, args } = JSON.parse(envelope);
      const reply: Record<string, unknown> = { id, error: null };
      try {
        const caller = { appId: 'a', sessionId: 's', storage };
        const result = now === 'unheard' ? null : invokeMethod(method, args, caller);
        reply.result = Buffer.isBuffer(result) ? JSON.parse(String(result)) : result;
      } catch (error) {
        reply.error = { code: (error as ShareCallError).code, message: '' };
      }
      if (now !== 'answered') voteAsOther();
      if (now === 'late') reply.id = APP_STATE_KEY;
      const data = JSON.stringify(reply);
      const isOpen = now === 'answered' || now === 'late';
      setImmediate(() => (isOpen ? this.onmessage({ data }) : this.onclose({ code: 1006 })));
    }
  }
  const run = openVisitorPage(Socket);
  run(generateRuntimeScriptBlock().replace(/^<script>|<\/script>$/g, ''));
  await run('initState({ votes: 0 })');
  // In the last one, the save is refused, then the load takes too long, and then the next save.
  const losses: (typeof fates)[] = [
    ['unheard'],
    ['unanswered'],
    ['silent', 'unheard'],
    ['late'],
    ['unanswered', 'unheard', 'unanswered'],
    ['answered', 'late', 'answered', 'late'],
  ];
  for (const [index, loss] of losses.entries()) {
    fates = [...loss];
    await run('mutateState(({ votes }) => ({ votes: votes + 1 }))');
    expect(countVotes(), loss.join()).toBe(5 + index + otherVotes);
  }
  // What is given up must not go along with the next save.
  fates = Array(6).fill('unheard');
  const vote = 'mutateState(({ votes }) => ({ votes: votes + 1 }))';
  await expect(run(vote)).rejects.toThrow('lost');
  await run(vote);
  expect(countVotes()).toBe(5 + losses.length + otherVotes);

  fates = ['unheard'];
  expect(await run('kivostrell.storage.set("draft", "x")')).toEqual({ ok: true });
  expect(await run('kivostrell.storage.get("draft")')).toEqual({ ok: true, value: 'x' });
  const refused = await run(`kivostrell.storage.set("draft", "${tooLarge}")`);
  expect(refused).toMatchObject({ __error: 'DISCONNECTED' });
  storage.close('a');
});

test('a class that enters at the same moment has everything saved after a few calls', async () => {
  await useTemporaryUserData();
  const storage = new VisitorStorage();
  const sockets: Socket[] = [];
  let saveCount = 0;
  let loadCount = 0;
  class Socket {
    onopen = nothing;
    onmessage: (event: object) => void = nothing;
    close = nothing;
    sessionId = String(sockets.push(this));
    constructor() {
      setImmediate(() => this.onopen());
    }
    async send(envelope: string) {
      const { id, method, args } = JSON.parse(envelope);
      if (method === 'mutateState') saveCount++;
      else loadCount++;
      await sleep(2);
      const reply: Record<string, unknown> = { id };
      try {
        const caller = { appId: 'a', sessionId: this.sessionId, storage };
        const result = invokeMethod(method, args, caller);
        reply.result = Buffer.isBuffer(result) ? JSON.parse(String(result)) : result;
        const others = method === 'mutateState' ? sockets.filter((one) => one !== this) : [];
        for (const one of others) one.onmessage({ data: JSON.stringify({ id: APP_STATE_KEY }) });
      } catch (error) {
        reply.error = { code: (error as ShareCallError).code, message: '' };
      }
      await sleep(2);
      this.onmessage({ data: JSON.stringify(reply) });
    }
  }
  const pupils = Array.from({ length: 6 }, () => {
    const events = new EventTarget();
    const run = openVisitorPage(Socket, {
      addEventListener: events.addEventListener.bind(events),
      dispatchEvent: events.dispatchEvent.bind(events),
    });
    run(generateRuntimeScriptBlock().replace(/^<script>|<\/script>$/g, ''));
    return run;
  });
  await Promise.all(pupils.map((run) => run('QV.subscribe(() => {}); initState({ lines: [] })')));
  const draw = `Promise.all([1, 2, 3, 4, 5, 6].map(() =>
    mutateState(({ lines }) => ({ lines: [...lines, { id: crypto.randomUUID() }] }))))`;
  await Promise.all(pupils.map((run) => run(draw)));
  const countLines = () => pupils.map((run) => run('state.lines.length'));
  await expect.poll(countLines).toEqual(pupils.map(() => 36));
  expect([saveCount < 36, loadCount < 80], `${saveCount} saves, ${loadCount} loads`).toEqual([
    true,
    true,
  ]);

  saveCount = 0;
  await pupils[0]?.('mutateState({})');
  expect(saveCount).toBe(0);
  storage.close('a');
});

test('a page in a background tab asks for the PIN once it is shown, and what it saves as the visitor leaves arrives', async () => {
  const events = new EventTarget();
  const sent: string[] = [];
  const prompts: string[] = [];
  class Socket {
    onopen = nothing;
    onmessage: (event: object) => void = nothing;
    isOpen = true;
    constructor() {
      setImmediate(() => this.onopen());
    }
    close() {
      this.isOpen = false;
    }
    send(envelope: string) {
      const { id, method } = JSON.parse(envelope);
      if (this.isOpen) sent.push(method);
      setImmediate(() => this.onmessage({ data: JSON.stringify({ id, result: { ok: true } }) }));
    }
  }
  const document = { ...pageDocument, visibilityState: 'hidden' };
  const globals = {
    document,
    addEventListener: events.addEventListener.bind(events),
    prompt: (text: string) => prompts.push(text) && '4821',
  };
  const run = openVisitorPage(Socket, globals, { pinRequired: true });
  const read = run('kivostrell.storage.get("draft")');
  expect(prompts).toEqual([]);
  document.visibilityState = 'visible';
  events.dispatchEvent(new Event('visibilitychange'));
  expect(await read).toMatchObject({ ok: true });
  expect(prompts).toEqual(['Enter visitor PIN:']);

  events.addEventListener('visibilitychange', () => run('kivostrell.storage.set("draft", "x")'));
  events.dispatchEvent(new Event('pagehide'));
  document.visibilityState = 'hidden';
  events.dispatchEvent(new Event('visibilitychange'));
  expect(sent).toEqual(['auth.pin', 'storage.get', 'storage.set']);
});

/** The notices that the document shows at the moment. */
function collectNotices() {
  const notices = new Set<{ textContent: string }>();
  const createElement = () => {
    const notice = { ...pageDocument.createElement(), textContent: '' };
    return Object.assign(notice, { remove: () => notices.delete(notice) });
  };
  const append = (notice: { textContent: string }) => notices.add(notice);
  const documentElement = { ...pageDocument.documentElement, append };
  return { notices, document: { ...pageDocument, documentElement, createElement } };
}

test('what is not saved yet says so, and asks before the visitor leaves the page', async () => {
  const events = new EventTarget();
  const { notices, document } = collectNotices();
  let answer: (error?: object) => void = nothing;
  class Socket {
    onopen = nothing;
    onmessage: (event: object) => void = nothing;
    close = nothing;
    constructor() {
      setImmediate(() => this.onopen());
    }
    send(envelope: string) {
      const { id } = JSON.parse(envelope);
      const result = { ok: true, revision: '2', changes: [] };
      answer = (error) => this.onmessage({ data: JSON.stringify({ id, result, error }) });
    }
  }
  const run = openVisitorPage(Socket, {
    document,
    addEventListener: events.addEventListener.bind(events),
  });
  const mayLeave = () => events.dispatchEvent(new Event('beforeunload', { cancelable: true }));
  const saving = run('kivostrell.storage.set("visit", "Ada")');
  expect(mayLeave()).toBe(true);
  await expect
    .poll(() => [...notices])
    .toMatchObject([{ textContent: expect.stringContaining('not saved yet') }]);
  expect(mayLeave()).toBe(false);
  answer();
  await saving;
  await expect.poll(() => notices.size).toBe(0);
  expect(mayLeave()).toBe(true);

  // Another visitor was faster, so the page loads their change before it saves its own again.
  const save = `kivostrell.invoke('storage.set', { key: '${APP_STATE_KEY}', value: {}, revision: '1' })`;
  const overtaken = run(save);
  await expect.poll(() => notices.size).toBe(1);
  answer({ code: 'STALE_STATE' });
  expect(await overtaken).toMatchObject({ __error: 'STALE_STATE' });
  const loading = run(`kivostrell.storage.get('${APP_STATE_KEY}')`);
  await sleep(20);
  expect([notices.size, mayLeave()]).toEqual([1, false]);
  answer();
  await loading;
});

test('a page whose duplicate has taken its connection connects again when the visitor returns to it', () => {
  const events = new EventTarget();
  const sockets: { onclose: (event: object) => void }[] = [];
  class Socket {
    onclose = nothing;
    constructor() {
      sockets.push(this);
    }
    close() {}
  }
  const document = { ...pageDocument, visibilityState: 'visible' };
  const addEventListener = events.addEventListener.bind(events);
  openVisitorPage(Socket, { document, addEventListener });
  sockets[0]?.onclose({ code: CLOSE_REPLACED });
  const counts = ['hidden', 'visible', 'hidden'].map((visibilityState) => {
    Object.assign(document, { visibilityState });
    events.dispatchEvent(new Event('visibilitychange'));
    return sockets.length;
  });
  expect(counts).toEqual([1, 2, 2]);
});

test('a long reply on a slow connection is waited for while parts of it arrive, and the visitor told', async () => {
  const { notices, document } = collectNotices();
  let connections = 0;
  class Socket {
    onopen = nothing;
    onmessage: (event: object) => void = nothing;
    close = nothing;
    constructor() {
      connections++;
      setImmediate(() => this.onopen());
    }
    async send(envelope: string) {
      const { id } = JSON.parse(envelope);
      if (id === undefined) return;
      const reply = JSON.stringify({ id, result: 'x'.repeat(30) });
      for (const letter of reply.slice(0, -1)) {
        this.onmessage({ data: REPLY_PART_MARK + letter });
        await sleep(10);
      }
      this.onmessage({ data: reply.at(-1) });
    }
  }
  const run = openVisitorPage(Socket, { document });
  const loading = run('kivostrell.storage.get("photo")');
  await expect
    .poll(() => [...notices])
    .toMatchObject([{ textContent: expect.stringContaining('still loading') }]);
  const reply = await loading;
  await expect.poll(() => notices.size).toBe(0);
  expect([reply.value, connections]).toEqual(['x'.repeat(30), 1]);
});
