// The app state runtime: one object that a page renders and updates, persisted across restarts.

/** Serialized and run in the page, so it must not reference anything outside itself. */
function installStateRuntime(): void {
  const page = window as unknown as Record<string, unknown>;
  if (page.QV) return;
  type State = Record<string, unknown>;
  type Storage = {
    get(key: string): Promise<unknown>;
    set(key: string, value: unknown): Promise<unknown>;
  };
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
  const { storage } = page.kivostrell as { storage: Storage };

  let state: State | undefined;
  /** Changes that the page made before the saved state was loaded. */
  let changedEarly: State = {};
  let ready: Promise<unknown> = Promise.resolve();
  let saved: Promise<unknown> = Promise.resolve();
  const listeners = new Set<(state: State | undefined) => void>();

  const show = () => {
    if (typeof page.render === 'function') page.render(state);
    for (const listener of listeners) listener(state);
  };

  /** Throws if the call failed. A page that may not use the storage keeps its state in memory. */
  const check = (reply: State | null | undefined): State | null => {
    const refusals = ['PERMISSION_DENIED', 'CAPABILITY_DENIED', 'READONLY_VIOLATION'];
    if (!reply?.__error) return reply ?? null;
    if (refusals.includes(String(reply.__error))) return null;
    throw new Error(String(reply.message));
  };

  /** The saved state, or null. */
  const loadData = async (): Promise<State | null> => {
    const reply = check((await storage.get(KEY)) as State | null);
    // The desktop bridge wraps the value in a reply object; a shared page returns it directly.
    const isReply = typeof reply?.ok === 'boolean';
    return ((isReply ? reply.value : reply) as State | null) ?? null;
  };

  const initState = (defaults: State = {}): Promise<State> => {
    const own = { ...defaults };
    state = own;
    changedEarly = {};
    const loaded = loadData().then((found) => {
      Object.assign(own, found, changedEarly);
      if (found) show();
      return own;
    });
    // If loading fails, so does saving: it would replace the stored state with the defaults.
    ready = loaded;
    return loaded;
  };

  const mutateState = async (change: State | ((state: State) => State | undefined)) => {
    state ??= {};
    const patch = typeof change === 'function' ? change(state) : change;
    Object.assign(state, patch);
    Object.assign(changedEarly, patch);
    show();
    await ready;
    // Serialize the saves, so that the latest state wins.
    const save = async () => check((await storage.set(KEY, state)) as State | undefined);
    saved = saved.catch(() => {}).then(save);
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

const block = `<script>(${installStateRuntime})();</script>`;

export const generateRuntimeScriptBlock = () => block;
