// The app state runtime: one object that a page renders and updates, persisted across restarts.
import { mergeStates } from './merge-states.ts';

/** Serialized and run in the page, so it must not reference anything outside itself. */
function installStateRuntime(merge: typeof mergeStates): void {
  const page = window as unknown as Record<string, unknown>;
  if (page.QV) return;
  type State = Record<string, unknown>;
  type Bridge = {
    storage: {
      get(key: string): Promise<unknown>;
      set(key: string, value: unknown): Promise<unknown>;
    };
    invoke?(action: string, payload: object): Promise<unknown>;
  };
  /** The last known saved state of a shared page, whose visitors have one state in common. */
  type Snapshot = { revision: string; value: State | null };
  const KEY = '__appState';
  const lock = (name: string, value: unknown) => Object.defineProperty(page, name, { value });

  if (!page.kivostrell) {
    const kept = new Map<string, unknown>();
    const storage = {
      get: async (key: string) => kept.get(key) ?? null,
      set: async (key: string, value: unknown) => void kept.set(key, value),
      remove: async (key: string) => void kept.delete(key),
      list: async (prefix = '') => [...kept.keys()].filter((key) => key.startsWith(prefix)),
    };
    lock('kivostrell', { storage });
  }
  const bridge = page.kivostrell as Bridge;
  const { storage } = bridge;

  let state: State | undefined;
  /** Changes that the page made before the saved state was loaded. */
  let changedEarly: State = {};
  let ready: Promise<unknown> | undefined;
  let start: (failure?: unknown) => Promise<State>;
  let known: Snapshot | undefined;
  let stored: State | null = null;
  let changeCount = 0;
  /** A save takes all changes along that the page has made by then, up to this one. */
  let savedUpTo = 0;
  /** The changes up to this one were not saved. */
  let refused = { upTo: 0, message: '' };
  let initial: State | null = null;
  let saved: Promise<unknown> = Promise.resolve();
  const listeners = new Set<(state: State | undefined) => void>();

  const show = () => {
    if (typeof page.render === 'function') page.render(state);
    for (const listener of listeners) listener(state);
  };

  const isRefusal = ({ __error }: State) =>
    ['PERMISSION_DENIED', 'CAPABILITY_DENIED', 'READONLY_VIOLATION'].includes(String(__error));

  /** Throws if the call failed. A page that may not use the storage keeps its state in memory. */
  const check = (reply: State | null | undefined): State | null => {
    if (!reply?.__error) return reply ?? null;
    if (isRefusal(reply)) return null;
    throw new Error(String(reply.message));
  };

  /** What will be loaded again. Unlike JSON, it does not copy the texts, which may be pictures. */
  const copyAny = (value: unknown): unknown => {
    if (typeof value === 'string' || typeof value === 'boolean') return value;
    if (typeof value === 'number') return Number.isFinite(value) ? value + 0 : null;
    if (typeof value !== 'object' || value === null || 'toJSON' in value) {
      return JSON.parse(JSON.stringify(value) ?? 'null');
    }
    if (Array.isArray(value)) return Array.from(value, copyAny);
    const isLeftOut = (one: unknown) => ['undefined', 'function', 'symbol'].includes(typeof one);
    const entries = Object.entries(value).filter(([, one]) => !isLeftOut(one));
    return Object.fromEntries(entries.map(([name, one]) => [name, copyAny(one)]));
  };
  const copy = (value: State | null) => copyAny(value) as State | null;

  const read = (answer: unknown): { value: State | null; revision?: unknown } => {
    const reply = check(answer as State | null);
    // The desktop bridge wraps the value in a reply object; other pages may return it directly.
    const isReply = typeof reply?.ok === 'boolean';
    const value = ((isReply ? reply.value : reply) as State | null) ?? null;
    return isReply ? { value, revision: reply.revision } : { value };
  };

  const load = async () => read(await storage.get(KEY));

  /**
   * A busy host carries out a call after the time for its answer, so a timeout doesn't say that a
   * change is not saved.
   */
  const repeatUntilAnswered = async (call: () => Promise<unknown>): Promise<State | undefined> => {
    const reply = (await call()) as State | undefined;
    return reply?.__error === 'TIMEOUT' ? repeatUntilAnswered(call) : reply;
  };

  /** The page's changes are told from those of others by comparison with this state. */
  const remember = ({ value, revision }: { value: State | null; revision?: unknown }) => {
    stored = copy(value);
    known = typeof revision === 'string' ? { revision, value: stored } : undefined;
  };

  /** The saved state, or null. */
  const loadData = async (): Promise<State | null> => {
    const found = await load();
    // A page that uses `initState` may ignore this result, and its state is then older.
    if (!ready) remember(found);
    return found.value;
  };

  /** In place, since the page may hold the object. */
  const replaceState = (next: State) => {
    state ??= {};
    for (const name of Object.keys(state)) if (!(name in next)) delete state[name];
    Object.assign(state, next);
    show();
  };

  /** Adds what other visitors have saved since. Returns the host's reply. */
  const catchUp = async (): Promise<State | undefined> => {
    const reply = await repeatUntilAnswered(() => storage.get(KEY));
    if (reply?.__error) return reply;
    const found = read(reply);
    if (!known || found.revision === known.revision) return reply;
    const merged = merge(known.value, state, { ...initial, ...found.value }) as State;
    remember(found);
    replaceState(merged);
    return reply;
  };

  const save = async (): Promise<void> => {
    const value = copy(state ?? null);
    const upTo = changeCount;
    const { invoke } = bridge;
    // By its id, the host knows a save that it has carried out already.
    const payload = { key: KEY, value, revision: known?.revision, saveId: Math.random() };
    let reply =
      known && invoke
        ? await repeatUntilAnswered(() => invoke('storage.set', payload))
        : ((await storage.set(KEY, state)) as State | undefined);
    if (reply?.__error === 'STALE_STATE') {
      reply = await catchUp();
      if (!reply?.__error) return save();
    }
    // The owner's change may still go along with the next save, but not a visitor's.
    const isLost = known || ['QUOTA_EXCEEDED', 'DISCONNECTED'].includes(String(reply?.__error));
    if (reply?.__error && isLost && !isRefusal(reply)) {
      // What was not saved must not look so. Later changes stay.
      refused = { upTo, message: String(reply?.message) };
      replaceState(merge(value, state, { ...initial, ...copy(stored) }) as State);
    }
    check(reply);
    if (reply?.__error) return;
    savedUpTo = upTo;
    remember({ value, revision: reply?.revision });
  };

  // A page that doesn't follow the state would go on with its older lists, and so undo the change.
  const isFollowed = () => listeners.size > 0 || typeof page.render === 'function';
  /** Of many changes by others, one load brings all, and this page's next save waits only for that. */
  let isBehind = false;
  const catchUpOnce = () => {
    isBehind = false;
    return catchUp();
  };
  window.addEventListener?.('kivo:state-saved', () => {
    if (!ready || !known || !isFollowed() || isBehind) return;
    isBehind = true;
    saved = saved.then(catchUpOnce, catchUpOnce).catch(() => {});
  });

  const initState = (defaults: State = {}): Promise<State> => {
    const own = { ...defaults };
    state = own;
    changedEarly = {};
    initial = copy(defaults);
    start = async (failure) => {
      const found = await load();
      const first = { ...initial, ...found.value };
      remember({ ...found, value: first });
      // After a failure, the user may have added to lists that only seemed to be empty.
      const isMerged = known || failure;
      const newest = isMerged ? merge(initial, own, first) : { ...found.value, ...changedEarly };
      Object.assign(own, newest);
      if (found.value) show();
      return own;
    };
    const loaded = start();
    ready = loaded;
    return loaded;
  };

  const mutateState = async (change: State | ((state: State) => State | undefined)) => {
    const count = ++changeCount;
    state ??= {};
    const patch = typeof change === 'function' ? change(state) : change;
    Object.assign(state, patch);
    Object.assign(changedEarly, patch);
    show();
    // Saving before the stored state is loaded would replace it with the defaults.
    ready = ready?.catch(start);
    await ready;
    // Serialize the saves, so that the latest state wins.
    saved = saved
      .catch(() => {})
      .then(() => {
        if (count <= savedUpTo) return;
        if (count <= refused.upTo) throw new Error(refused.message);
        return save();
      });
    await saved;
    return state;
  };

  Object.defineProperty(page, 'state', {
    get: () => state,
    set: (value: State) => {
      state = value;
    },
    configurable: true,
    enumerable: true,
  });
  lock('initState', initState);
  lock('mutateState', mutateState);
  lock('loadData', loadData);
  lock('QV', {
    initState,
    mutateState,
    loadData,
    /** Returns a function that unsubscribes. */
    subscribe: (listener: (state: State | undefined) => void) => {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
  });
}

const block = `<script>(${installStateRuntime})(${mergeStates});</script>`;

export const generateRuntimeScriptBlock = () => block;
