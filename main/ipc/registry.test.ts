import { expect, test, vi } from 'vitest';
import {
  type Caller,
  dispatchCall,
  dispatchSend,
  handleOrReject,
  holdMessages,
  receive,
  registerOnFirstUse,
  releaseMessages,
} from './registry.ts';

const shell = { kind: 'shell' } as Caller;

test('a lazy family loads once, on its first message, and again after a failed load', async () => {
  const levels: string[] = [];
  const load = vi.fn(async () => {
    handleOrReject('log:app-rev', () => 7);
    receive('log:console-capture', (_caller, level) => levels.push(level));
  });
  load.mockRejectedValueOnce(new Error('disk busy'));
  registerOnFirstUse(['log'], load);

  await expect(dispatchCall(shell, 'login:start', [])).rejects.toThrow('NO_HANDLER');
  expect(load).not.toHaveBeenCalled();
  await expect(dispatchCall(shell, 'log:app-rev', ['a'])).rejects.toThrow('disk busy');

  for (const level of ['first', 'second']) dispatchSend(shell, 'log:console-capture', [level]);
  expect(await dispatchCall(shell, 'log:app-rev', ['a'])).toBe(7);
  await expect(dispatchCall(shell, 'log:unknown', [])).rejects.toThrow('NO_HANDLER');
  const app = { kind: 'app' } as Caller;
  await expect(dispatchCall(app, 'log:app-rev', ['a'])).rejects.toThrow('FORBIDDEN_SENDER');
  expect([levels, load.mock.calls.length]).toEqual([['first', 'second'], 2]);
});

test('held messages reach no handler until they are released, and keep their order', async () => {
  const seen: string[] = [];
  handleOrReject('app-delivery:reject', (appId) => ({ ok: true, isUndone: seen.push(appId) > 0 }));
  receive('app-window:set-theme', (_caller, mode) => seen.push(mode));
  holdMessages();
  const first = dispatchCall(shell, 'app-delivery:reject', ['first']);
  dispatchSend(shell, 'app-window:set-theme', ['dark']);
  const last = dispatchCall(shell, 'app-delivery:reject', ['last']);
  await new Promise(setImmediate);
  expect(seen).toEqual([]);
  releaseMessages();
  await Promise.all([first, last]);
  expect(seen).toEqual(['first', 'dark', 'last']);
});
