import { expect, test, vi } from 'vitest';
import {
  type Caller,
  dispatchCall,
  dispatchSend,
  handleOrReject,
  receive,
  registerOnFirstUse,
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
