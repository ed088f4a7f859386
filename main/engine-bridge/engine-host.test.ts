import type { KivoAgentEngine } from '@kivostrell/kivoagent';
import { expect, test, vi } from 'vitest';
import type { StartConfig } from '../../contracts/ipc/engine.ts';
import { EngineHost } from './engine-host.ts';

const route = (model: string): StartConfig => ({ provider: 'openai', apiKey: 'k', model });

/** A host with fake engines; `making` delays the creation of each one. */
function makeHost(making: (model: string) => Promise<void> | void = () => {}) {
  const log: string[] = [];
  const host = new EngineHost({
    async createEngine(config) {
      const { model } = config;
      log.push(`make ${model}`);
      await making(model);
      let current = config;
      return {
        getConfig: () => current,
        setConfig: (patch: Partial<StartConfig>) => {
          current = { ...current, ...patch };
        },
        getEngineStatus: () => ({ hasConfig: true, hasApiKey: true, loopActive: false }),
        dispose: async () => void log.push(`end ${model}`),
      } as unknown as KivoAgentEngine;
    },
    onStatus: ({ state }) => log.push(state),
    onNewRoute: () => log.push('new route'),
  });
  return { host, log };
}

test('a start keeps the engine and its runs, and gives it the new route', async () => {
  const { host, log } = makeHost();
  await Promise.all([host.start(route('a')), host.start(route('a'))]);
  await host.start(route('b'));
  host.pushStatus();
  expect(host.engine?.getConfig().model).toBe('b');
  host.engine?.setConfig({ model: 'c' });
  await host.start(route('b'));
  expect(host.engine?.getConfig().model).toBe('b');
  await host.dispose();
  expect(await host.findEngine()).toBeUndefined();
  expect(log).toEqual([
    ...['make a', 'ready', 'ready', 'new route', 'ready', 'new route', 'ready'],
    ...['end a', 'no-engine'],
  ]);
});

test('a failed start rejects all waiters, and the next start can succeed', async () => {
  const { host } = makeHost((model) => {
    if (model === 'bad') throw new Error('no database');
  });
  const waiting = host.whenReady();
  const failed = host.start(route('bad'));
  await expect(waiting).rejects.toThrow('no database');
  await expect(failed).rejects.toThrow('no database');
  expect(host.getStatus()).toMatchObject({
    state: 'unknown-error',
    factoryError: { message: 'no database' },
  });
  await host.start(route('good'));
  expect(host.getStatus()).toEqual({ state: 'ready', loopActive: false });
});

test('no engine survives shutdown, not even one that is still being created', async () => {
  const { promise: made, resolve: finish } = Promise.withResolvers<void>();
  const { host, log } = makeHost(() => made);
  const start = host.start(route('a')).catch((error) => error.message);
  await vi.waitFor(() => expect(log).toEqual(['make a']));
  await expect(host.dispose()).rejects.toThrow('engine lifecycle in progress');
  const closed = host.close();
  finish();
  await closed;
  expect(log).toContain('end a');
  expect(host.engine).toBeUndefined();
  expect(await start).toContain('ENGINE_CLOSED');
  await expect(host.findEngine()).rejects.toThrow('ending');
});
