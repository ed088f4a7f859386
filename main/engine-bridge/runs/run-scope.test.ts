import { setImmediate as next } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { runOpContext, wrapEngineForSdkRunScope } from './run-scope.ts';

class Engine {
  #name = 'mine';
  seen: string[] = [];
  getName() {
    return this.#name;
  }
  async *run(_request: { op?: string; appId?: string }) {
    try {
      for (let step = 1; ; step++) {
        await next();
        yield `${step}:${runOpContext.getStore()?.op}`;
      }
    } finally {
      await next();
      this.seen.push(`end:${runOpContext.getStore()?.op}`);
    }
  }
}

test('each of two concurrent runs sees its own scope, including during clean-up', async () => {
  const engine = new Engine();
  const wrapped = wrapEngineForSdkRunScope(engine);
  const take = async (op: string | undefined) => {
    const received: string[] = [];
    for await (const event of wrapped.run(op === undefined ? {} : { op })) {
      received.push(`${event}, reader:${runOpContext.getStore()?.op}`);
      if (received.length === 2) break;
    }
    return received;
  };
  expect(await Promise.all([take('update'), take(undefined)])).toEqual([
    ['1:update, reader:undefined', '2:update, reader:undefined'],
    ['1:chat, reader:undefined', '2:chat, reader:undefined'],
  ]);
  expect(engine.seen.sort()).toEqual(['end:chat', 'end:update']);
  expect(wrapped.getName()).toBe('mine');
});
