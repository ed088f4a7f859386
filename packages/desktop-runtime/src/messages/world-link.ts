import type { BridgeWorld } from '../interface.ts';

/**
 * A message between the two worlds. Plain data travels as JSON, which is fastest; anything else is
 * cloned by the browser, with functions replaced by ids.
 */
type Payload = string | { value: unknown; functions: FoundFunction[] };

/** A function's path within the message, and its id. */
type FoundFunction = [path: (string | number)[], id: number];

type AnyFunction = (...args: unknown[]) => unknown;

type Tree = Record<string, unknown>;

type Failure = { name: string; message: string; code?: string };

/** The function's id, the id of the promise to settle if it returns one, and its arguments. */
type Call = [id: number, promiseId: number, args: unknown[]];

/** Empty when the value is undefined. */
type Answer = [value?: unknown, failure?: Failure];

export type WorldLink = Pick<BridgeWorld, 'expose' | 'dispatch'>;

/**
 * Connects a page's main world with that of the bridge scripts. Both run this function before any
 * page script, so the page never sees the event target that they share.
 */
export function linkWorlds(secret: string, isBridge: boolean): WorldLink {
  // Captured now, because the page may replace these globals later.
  const { CustomEvent: OwnEvent, Map: OwnMap, Promise: OwnPromise, Error: OwnError } = window;
  const OwnWeakRef = WeakRef;
  const { defineProperty, freeze, getPrototypeOf, keys } = Object;
  const { isArray } = Array;
  const { isFinite: isFiniteNumber } = Number;
  const { parse, stringify } = JSON;
  const plainPrototype = Object.prototype;
  const getDetail = Object.getOwnPropertyDescriptor(OwnEvent.prototype, 'detail')
    ?.get as () => unknown;
  const { apply } = Reflect;
  const { preventDefault } = Event.prototype;

  const mine = isBridge ? 'bridge' : 'page';
  const other = isBridge ? 'page' : 'bridge';
  const functions = new OwnMap<number, AnyFunction>();
  const numbers = new WeakMap<AnyFunction, number>();
  const promises = new OwnMap<
    number,
    { resolve(value: unknown): void; reject(error: Error): void }
  >();
  /** Proxies for the other world's functions, which it retains until the proxy is collected. */
  const callers = new OwnMap<number, WeakRef<AnyFunction>>();
  const lostCallers = new FinalizationRegistry<number>((id) => {
    // The function may have been passed again since.
    if (callers.get(id)?.deref()) return;
    callers.delete(id);
    notify('forget', [id]);
  });
  let lastId = 0;
  let lastAnswer: Answer | undefined;
  let shared: EventTarget;
  let dispatch: (event: Event) => boolean;

  /** False when the other world called `preventDefault`. */
  const notify = (kind: string, message: unknown[]): boolean =>
    apply(dispatch, shared, [
      new OwnEvent(`${other}-${kind}`, { detail: pack(message), cancelable: true }),
    ]);

  /** Undefined when the browser could not copy the message. */
  function read(event: Event): unknown {
    const payload = apply(getDetail, event, []) as Payload | null;
    return payload === null ? undefined : unpack(payload);
  }

  function isPlainData(part: unknown): boolean {
    if (typeof part === 'string' || typeof part === 'boolean' || part === null) return true;
    if (typeof part === 'number') return isFiniteNumber(part);
    if (typeof part !== 'object') return false;
    if (isArray(part)) {
      for (let i = 0; i < part.length; i++) if (!isPlainData(part[i])) return false;
      return true;
    }
    if (getPrototypeOf(part) !== plainPrototype) return false;
    const names = keys(part);
    for (let i = 0; i < names.length; i++) {
      if (!isPlainData((part as Tree)[names[i] as string])) return false;
    }
    return true;
  }

  function pack(value: unknown): Payload {
    // Some old libraries define `Array.prototype.toJSON`, which corrupts JSON.
    const isTextTrue = ([] as { toJSON?: unknown }).toJSON === undefined;
    if (isTextTrue && isPlainData(value)) return stringify(value);
    const found: FoundFunction[] = [];
    const walk = (part: unknown, path: (string | number)[]): unknown => {
      if (typeof part === 'function') {
        found[found.length] = [path, numberOf(part as AnyFunction)];
        return undefined;
      }
      if (typeof part !== 'object' || part === null) return part;
      if (isArray(part)) {
        const copy: unknown[] = [];
        for (let i = 0; i < part.length; i++) copy[i] = walk(part[i], [...path, i]);
        return copy;
      }
      const prototype = getPrototypeOf(part);
      if (prototype !== plainPrototype && prototype !== null) return part;
      const copy: Record<string, unknown> = {};
      for (const key of keys(part)) copy[key] = walk((part as Tree)[key], [...path, key]);
      return copy;
    };
    return { value: walk(value, []), functions: found };
  }

  /** Ids are stable, so that a listener can be removed again. */
  function numberOf(own: AnyFunction): number {
    const id = numbers.get(own) ?? ++lastId;
    numbers.set(own, id);
    functions.set(id, own);
    return id;
  }

  function unpack(payload: Payload): unknown {
    if (typeof payload === 'string') return parse(payload);
    const { value, functions } = payload;
    for (const [path, id] of functions) {
      let parent = value as Tree;
      for (let i = 0; i < path.length - 1; i++) parent = parent[path[i] as string] as Tree;
      parent[path[path.length - 1] as string] = callerOf(id);
    }
    return value;
  }

  function callerOf(id: number): AnyFunction {
    const known = callers.get(id)?.deref();
    if (known) return known;
    const caller = (...args: unknown[]) => {
      lastAnswer = undefined;
      const promiseId = ++lastId;
      if (!notify('call', [id, promiseId, args])) {
        return new OwnPromise((resolve, reject) => promises.set(promiseId, { resolve, reject }));
      }
      const answer = lastAnswer as Answer | undefined;
      if (!answer) throw new OwnError('This value cannot be handed on: it cannot be copied.');
      const [value, failure] = answer;
      if (failure) throw errorOf(failure);
      return value;
    };
    callers.set(id, new OwnWeakRef(caller));
    lostCallers.register(caller, id);
    return caller;
  }

  function errorOf({ name, message, code }: Failure): Error {
    const error = new OwnError(message);
    if (name !== 'Error') defineProperty(error, 'name', { value: name });
    if (code) defineProperty(error, 'code', { value: code, enumerable: true });
    return error;
  }

  const answerWith = (value: unknown): Answer => (value === undefined ? [] : [value]);
  const failWith = (error: Partial<Failure> | undefined): Answer => [
    null,
    {
      name: String(error?.name ?? 'Error'),
      message: String(error?.message ?? error),
      ...(typeof error?.code === 'string' && { code: error.code }),
    },
  ];

  /** Undefined when the function returned a promise. */
  function answerCall([id, promiseId, args]: Call): Answer | undefined {
    try {
      const result = functions.get(id)?.(...args);
      if (!(result instanceof OwnPromise)) return answerWith(result);
      result.then(
        (value) => notify('settle', [promiseId, ...answerWith(value)]),
        (error) => notify('settle', [promiseId, ...failWith(error)]),
      );
      return undefined;
    } catch (error) {
      return failWith(error as Error);
    }
  }

  function deepFreeze(value: unknown): unknown {
    if (typeof value === 'object' && value !== null && getPrototypeOf(value) === plainPrototype) {
      for (const key of keys(value)) deepFreeze((value as Tree)[key]);
      freeze(value);
    }
    return value;
  }

  function listen(target: EventTarget): void {
    shared = target;
    dispatch = shared.dispatchEvent;
    shared.addEventListener(`${mine}-call`, (event) => {
      const call = read(event) as Call | undefined;
      if (!call) return;
      const answer = answerCall(call);
      if (answer) notify('answer', answer);
      else apply(preventDefault, event, []);
    });
    shared.addEventListener(`${mine}-answer`, (event) => {
      lastAnswer = read(event) as Answer | undefined;
    });
    shared.addEventListener(`${mine}-settle`, (event) => {
      const [promiseId, value, failure] = read(event) as [number, ...Answer];
      const promise = promises.get(promiseId);
      promises.delete(promiseId);
      if (failure) promise?.reject(errorOf(failure));
      else promise?.resolve(value);
    });
    shared.addEventListener(`${mine}-forget`, (event) => {
      const [id] = read(event) as [number];
      functions.delete(id);
    });
    shared.addEventListener(`${mine}-expose`, (event) => {
      const [names, value] = read(event) as [string[], unknown];
      deepFreeze(value);
      for (const name of names) defineProperty(window, name, { value, enumerable: true });
    });
    shared.addEventListener(`${mine}-dispatch`, (event) => {
      const [type, detail] = read(event) as [string, unknown];
      apply(dispatch, window, [new OwnEvent(type, { detail })]);
    });
  }

  if (isBridge) {
    // An event's target is the only object that both worlds can share.
    const relatedTarget = new EventTarget();
    listen(relatedTarget);
    dispatchEvent(new MouseEvent(secret, { relatedTarget }));
  } else {
    const onNotice = (event: Event) => listen((event as MouseEvent).relatedTarget as EventTarget);
    addEventListener(secret, onNotice, { once: true });
  }
  return {
    expose: (name, value) => notify('expose', [[name].flat(), value]),
    dispatch: (type, detail) => notify('dispatch', [type, detail]),
  };
}
