/** What crosses between the two worlds: copies of data, and functions by number. */
interface Parcel {
  value: unknown;
  /** Where functions stood in the value, with their numbers. */
  functions: [path: (string | number)[], id: number][];
}

type Tree = Record<string, unknown>;

interface Call extends Parcel {
  id: number;
}

type Answer = { parcel: Parcel } | { error: { name: string; message: string } } | { later: number };

export interface WorldLink {
  /** Puts functions and plain data on the other world's window. */
  expose(name: string, value: unknown): void;
}

/**
 * Links a page's own world with that of the bridge scripts. Both run this function before any
 * script of the page, so the page never sees the node over which they talk. Its text is sent
 * there: it may use nothing from outside of itself.
 */
export function linkWorlds(secret: string, isBridge: boolean): WorldLink {
  // The page may later replace what its window offers; these stay as they were.
  const { CustomEvent: OwnEvent, Map: OwnMap, Promise: OwnPromise, Error: OwnError } = window;
  const { defineProperty, freeze, getPrototypeOf, keys } = Object;
  const { isArray } = Array;
  const plainPrototype = Object.prototype;
  const getDetail = Object.getOwnPropertyDescriptor(OwnEvent.prototype, 'detail')
    ?.get as () => unknown;
  const detailOf = <T>(event: Event) => Reflect.apply(getDetail, event, []) as T;
  const { apply } = Reflect;

  const mine = isBridge ? 'bridge' : 'page';
  const other = isBridge ? 'page' : 'bridge';
  const functions = new OwnMap<number, (...args: unknown[]) => unknown>();
  const promises = new OwnMap<
    number,
    { resolve(value: unknown): void; reject(error: Error): void }
  >();
  let lastId = 0;
  let lastAnswer: Answer | undefined;
  let node: Element;
  let dispatch: (event: Event) => boolean;

  const tell = (kind: string, detail: unknown) =>
    apply(dispatch, node, [new OwnEvent(`${other}-${kind}`, { detail })]);

  function pack(value: unknown): Parcel {
    const found: Parcel['functions'] = [];
    const walk = (part: unknown, path: (string | number)[]): unknown => {
      if (typeof part === 'function') {
        functions.set(++lastId, part as (...args: unknown[]) => unknown);
        found[found.length] = [path, lastId];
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

  function unpack({ value, functions }: Parcel): unknown {
    let whole = value;
    for (const [path, id] of functions) {
      if (path.length === 0) {
        whole = callerOf(id);
        continue;
      }
      let parent = whole as Tree;
      for (let i = 0; i < path.length - 1; i++) parent = parent[path[i] as string] as Tree;
      parent[path[path.length - 1] as string] = callerOf(id);
    }
    return whole;
  }

  const callerOf =
    (id: number) =>
    (...args: unknown[]): unknown => {
      lastAnswer = undefined;
      tell('call', { id, ...pack(args) });
      const answer = lastAnswer as Answer | undefined;
      if (!answer) throw new OwnError('This value cannot be handed on: it cannot be copied.');
      if ('parcel' in answer) return unpack(answer.parcel);
      if ('error' in answer) throw errorOf(answer.error);
      return new OwnPromise((resolve, reject) => promises.set(answer.later, { resolve, reject }));
    };

  function errorOf({ name, message }: { name: string; message: string }): Error {
    const error = new OwnError(message);
    if (name !== 'Error') defineProperty(error, 'name', { value: name });
    return error;
  }

  const describe = (error: Partial<Error> | undefined) => ({
    error: { name: String(error?.name ?? 'Error'), message: String(error?.message ?? error) },
  });

  function answerCall({ id, ...parcel }: Call): Answer {
    try {
      const result = functions.get(id)?.(...(unpack(parcel) as unknown[]));
      if (!(result instanceof OwnPromise)) return { parcel: pack(result) };
      const later = ++lastId;
      result.then(
        (value) => tell('settle', { later, answer: { parcel: pack(value) } }),
        (error) => tell('settle', { later, answer: describe(error) }),
      );
      return { later };
    } catch (error) {
      return describe(error as Error);
    }
  }

  function deepFreeze(value: unknown): unknown {
    if (typeof value === 'object' && value !== null && getPrototypeOf(value) === plainPrototype) {
      for (const key of keys(value)) deepFreeze((value as Tree)[key]);
      freeze(value);
    }
    return value;
  }

  function listen(shared: Element): void {
    node = shared;
    dispatch = node.dispatchEvent;
    node.addEventListener(`${mine}-call`, (event) => {
      const call = detailOf<Call | null>(event);
      if (call) tell('answer', answerCall(call));
    });
    node.addEventListener(`${mine}-answer`, (event) => {
      lastAnswer = detailOf<Answer>(event);
    });
    node.addEventListener(`${mine}-settle`, (event) => {
      const { later, answer } = detailOf<{
        later: number;
        answer: Exclude<Answer, { later: number }>;
      }>(event);
      const promise = promises.get(later);
      promises.delete(later);
      if ('parcel' in answer) promise?.resolve(unpack(answer.parcel));
      else promise?.reject(errorOf(answer.error));
    });
    node.addEventListener(`${mine}-expose`, (event) => {
      const { name, ...parcel } = detailOf<Parcel & { name: string }>(event);
      defineProperty(window, name, { value: deepFreeze(unpack(parcel)), enumerable: true });
    });
  }

  if (isBridge) {
    // A node is the one thing that both worlds can see as the same.
    const shared = document.createElement('i');
    listen(shared);
    dispatchEvent(new MouseEvent(secret, { relatedTarget: shared }));
  } else {
    addEventListener(secret, (event) => listen((event as MouseEvent).relatedTarget as Element), {
      once: true,
    });
  }
  return { expose: (name, value) => tell('expose', { name, ...pack(value) }) };
}
