import { existsSync } from 'node:fs';
import { mkdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { KivoAgentEngine, KivoAgentEvent } from '@kivostrell/kivoagent';
import { beforeEach, expect, test, vi } from 'vitest';
import { MAX_EVENTS } from '../../../contracts/engine/limits.ts';
import { MAIN_CHAT_APP_ID } from '../../../contracts/engine/vocabulary.ts';
import type { ChatRunKind, RoutedAgentEvent } from '../../../contracts/ipc/engine.ts';
import { useTemporaryUserData } from '../../../testing/user-data.ts';
import { resolveAppDir } from '../../app-home/app-paths.ts';
import type { Caller } from '../../ipc/registry.ts';
import { dropAllWork, listInterruptedApps, recoverInterruptedRuns } from './interrupted-work.ts';
import { forgetVersionBefore, undoRun } from './kept-versions.ts';
import { runOpContext } from './run-scope.ts';
import { rejoinRun, runForShell } from './shell-runs.ts';
import { beginWritingRun } from './writing-run.ts';

const appId = 'app.local.notes';
const made = () => join(resolveAppDir(appId), 'made.txt');
const received: RoutedAgentEvent[] = [];
beforeEach(async () => {
  await useTemporaryUserData();
  vi.spyOn(console, 'log').mockImplementation(() => {});
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  received.length = 0;
});

const ended = {
  type: 'run_ended',
  reason: 'completed',
  sessionId: 'session',
  finalText: '',
  stats: {},
} as unknown as KivoAgentEvent;

/** Runs a fake engine that writes a file and then emits these events. */
async function collect(
  emit: (signal?: AbortSignal) => Iterable<KivoAgentEvent>,
  onEvent = () => {},
  kind: ChatRunKind = 'request',
  { chat = appId, write = async () => writeFile(made(), 'x') } = {},
) {
  const engine = {
    getActiveSessionId: async () => 'session',
    async *run({ signal }: { signal: AbortSignal }) {
      if (kind !== 'resume') await write();
      yield* emit(signal);
    },
  } as unknown as KivoAgentEngine;
  const request = {
    message: 'Go',
    appId: chat,
    op: 'create' as const,
    runId: 'r',
    locale: 'en' as const,
    kind,
  };
  await runForShell(engine, { frameId: 'top' } as Caller, request, (event) => {
    received.push(event);
    onEvent();
  });
}

test('a response of very many deltas arrives complete and in order', async () => {
  const count = MAX_EVENTS + 10_000;
  await collect(function* () {
    for (let i = 0; i < count; i++) yield { type: 'delta', text: `${i % 10}` };
    yield { type: 'typing', active: false };
    yield ended;
  });
  const text = received.map((event) => (event.type === 'delta' ? event.text : '')).join('');
  expect(text).toBe('0123456789'.repeat(count / 10));
  expect(received.slice(-2).map(({ type }) => type)).toEqual(['typing', 'run_ended']);
  expect(existsSync(made())).toBe(true);
});

test('a run that never stops emitting events is aborted and rolled back', async () => {
  let signal: AbortSignal | undefined;
  await collect(function* (given) {
    signal = given;
    for (;;) yield { type: 'typing', active: true };
  });
  expect(signal?.aborted).toBe(true);
  expect(received).toHaveLength(MAX_EVENTS + 1);
  expect(received.at(-1)).toMatchObject({
    type: 'error',
    error: 'Response too long — stopped to prevent flooding',
    recoverable: true,
    runId: 'r',
    routeAppId: appId,
  });
  expect(existsSync(made())).toBe(false);
});

test('a run is settled before the shell sees its end, and emits nothing afterwards', async () => {
  const failure = { type: 'error', error: 'no key', recoverable: false } as KivoAgentEvent;
  const wasThere: boolean[] = [];
  await collect(
    () => [failure, ended, { type: 'typing', active: true }],
    () => wasThere.push(existsSync(made())),
  );
  expect(received.map(({ type }) => type)).toEqual(['error', 'run_ended']);
  expect(wasThere).toEqual([true, false]);
});

test('work that a refusal or a limit cut short is put back when the run is continued', async () => {
  const refusal = { type: 'error', error: 'empty balance', recoverable: false } as KivoAgentEvent;
  const cutShort = { ...ended, reason: 'max_rounds' } as KivoAgentEvent;
  await collect(() => [refusal, cutShort]);
  expect(existsSync(made())).toBe(false);
  // The balance is still empty at first.
  const wasThere: boolean[] = [];
  const look = () => wasThere.push(existsSync(made()));
  await collect(() => [refusal, cutShort], look, 'resume');
  await collect(() => [ended], look, 'resume');
  expect(wasThere).toEqual([true, false, true]);
});

test('interrupted work waits for the message that goes on with it, also after a restart', async () => {
  const cutShort = { ...ended, reason: 'max_rounds' } as KivoAgentEvent;
  const say = (answer: KivoAgentEvent, write: () => Promise<void>) =>
    collect(() => [answer], undefined, 'request', { chat: MAIN_CHAT_APP_ID, write });
  const writeApp = async (text = 'x') => {
    await runOpContext.getStore()?.work?.take(appId);
    await mkdir(resolveAppDir(appId), { recursive: true });
    await writeFile(made(), text);
  };
  const wasThere: boolean[] = [];
  const look = async () => void wasThere.push(existsSync(made()));
  await say(cutShort, writeApp);
  await recoverInterruptedRuns();
  await say(ended, look);
  expect([wasThere, existsSync(made())]).toEqual([[true], false]);
  expect(received.at(-1)).toMatchObject({ changedAppIds: [] });

  const finalText = `<!--KIVO_APP_READY:{"appId":"${appId}"}-->`;
  await say({ ...ended, finalText } as KivoAgentEvent, look);
  expect([wasThere, existsSync(made())]).toEqual([[true, true], true]);
  expect(received.at(-1)).toMatchObject({ changedAppIds: [appId] });
  expect(await listInterruptedApps('session')).toEqual([]);

  await say(cutShort, () => writeApp('y'));
  await dropAllWork('session');
  await say(ended, async () => expect(await readFile(made(), 'utf8')).toBe('x'));
});

test('a crash before a change is accepted takes it back, and its conversation goes on with it', async () => {
  const write = (text: string) => async () => writeFile(made(), text);
  const read = () => readFile(made(), 'utf8').catch(() => undefined);
  await collect(() => [ended], undefined, 'request', { write: write('accepted') });
  await forgetVersionBefore(appId);
  // The agent asks a question in between, and its delivery is then repaired.
  for (const [kind, text] of [
    ['request', 'half'],
    ['request', 'whole'],
    ['repair', 'repaired'],
  ] as const) {
    await collect(() => [ended], undefined, kind, { write: write(text) });
  }
  const crashed = await beginWritingRun(appId, 'next', new AbortController(), 'session');
  await write('crashed')();
  await recoverInterruptedRuns();
  expect(await read()).toBe('accepted');
  await crashed.settle('roll-back');
  const seen: unknown[] = [];
  const look = async () => void seen.push(await read());
  await collect(() => [ended], undefined, 'request', { write: look });
  expect(seen).toEqual(['crashed']);
});

test('a rejected version and its repair are taken back, unless the user has changed the app since', async () => {
  const write = (text: string) => async () => writeFile(made(), text);
  const change = async (kind: ChatRunKind, text: string) => {
    await collect(() => [ended], undefined, kind, { write: write(text) });
  };
  await change('request', 'first');
  await forgetVersionBefore(appId);
  await change('request', 'second');
  await change('repair', 'repaired');
  expect(await undoRun(appId, 'r')).toBe(true);
  expect(await readFile(made(), 'utf8')).toBe('first');

  for (const edits of [
    [write('by hand')],
    [write('by hand'), () => change('repair', 'repaired')],
    [() => change('repair', 'repaired'), write('by hand')],
  ]) {
    await forgetVersionBefore(appId);
    await change('request', 'second');
    for (const edit of edits) await edit();
    expect(await undoRun(appId, 'r')).toBe(false);
  }
});

test('a reloaded page gets its run replayed from the first event', async () => {
  await collect(() => [{ type: 'delta', text: 'Hello' }, ended]);
  const emitted: unknown[] = [];
  const page = {
    frameId: 'reloaded',
    send: (_channel: string, event: unknown) => emitted.push(event) > 0,
  } as unknown as Caller;
  await rejoinRun(page, 'r');
  expect(emitted).toEqual(received);
  expect(received.map(({ seq }) => seq)).toEqual([1, 2]);
  await expect(rejoinRun(page, 'of the last start')).rejects.toThrow('RUN_GONE');
});
