// Tells host tools which run called them. The scope is set by the code that starts a run and
// propagates through its async work; nothing the engine or model claims can change it.
import { AsyncLocalStorage } from 'node:async_hooks';
import type { WritingRun } from './writing-run.ts';

interface RunOpContextStore {
  op: string;
  appId?: string | undefined;
  sessionId?: string | undefined;
  runContext?: unknown;
  /** The run's changes so far, committed or rolled back with it. */
  work?: WritingRun;
  /** The folder of a chat that doesn't share its platform's. */
  chatDir?: string;
}

/** Empty for work that belongs to no scoped run. */
export const runOpContext = new AsyncLocalStorage<RunOpContextStore>();

interface Runner {
  // biome-ignore lint/suspicious/noExplicitAny: any engine's own parameters pass through unchanged
  run(parameters: any): unknown;
}

/** Wraps an engine so that every step of its `run` iterator executes inside a scope. */
function wrapEngineForRunScope<E extends Runner>(
  engine: E,
  resolveScope: (parameters: Parameters<E['run']>[0]) => RunOpContextStore,
): E {
  const run = (parameters: Parameters<E['run']>[0]) => {
    const events = engine.run(parameters);
    return isSequence(events) ? inScope(events, () => resolveScope(parameters)) : events;
  };
  return new Proxy(engine, {
    get(target, name) {
      if (name === 'run') return run;
      const member: unknown = Reflect.get(target, name, target);
      // Bind methods to the real engine: private fields are not accessible through the proxy.
      return typeof member === 'function' ? member.bind(target) : member;
    },
  });
}

/** For runs that mirror the main chat, where no user may be present to approve a command. */
export function wrapEngineForChatScope<E extends Runner>(
  engine: E,
  work: WritingRun,
  chatDir: string,
): E {
  return wrapEngineForRunScope(engine, () => ({ op: 'chat', work, chatDir }));
}

export function wrapEngineForSdkRunScope<E extends Runner>(engine: E): E {
  return wrapEngineForRunScope(engine, scopeFromParameters);
}

/** Wraps an iterator so that each step, including an early return, runs inside the scope. */
export function inScope<T>(
  events: AsyncIterable<T>,
  resolveScope: () => RunOpContextStore,
): AsyncIterable<T> {
  return {
    [Symbol.asyncIterator]() {
      const scope = resolveScope();
      const steps = runOpContext.run(scope, () => events[Symbol.asyncIterator]());
      const scoped: AsyncIterator<T> = {
        next: (...value) => runOpContext.run(scope, () => steps.next(...value)),
      };
      if (steps.return) {
        scoped.return = (value) =>
          runOpContext.run(scope, () => steps.return?.(value) as Promise<IteratorResult<T>>);
      }
      if (steps.throw) {
        scoped.throw = (error) =>
          runOpContext.run(scope, () => steps.throw?.(error) as Promise<IteratorResult<T>>);
      }
      return scoped;
    },
  };
}

function scopeFromParameters(parameters: unknown): RunOpContextStore {
  const given = (typeof parameters === 'object' && parameters ? parameters : {}) as Record<
    string,
    unknown
  >;
  return {
    op: textOr(given.op, 'chat'),
    appId: textOr(given.appId, undefined),
    sessionId: textOr(given.sessionId, undefined),
    runContext: given.runContext,
  };
}

function textOr<T>(value: unknown, otherwise: T): string | T {
  return typeof value === 'string' ? value : otherwise;
}

function isSequence(value: unknown): value is AsyncIterable<unknown> {
  return typeof (value as AsyncIterable<unknown> | null)?.[Symbol.asyncIterator] === 'function';
}
