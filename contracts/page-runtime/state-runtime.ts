// The app state runtime: one record that a page shows and changes, kept for its next start.

/** Runs in the page, so it stands on its own: its text is what the page gets. */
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
  /** What the page changed before the saved state was there. */
  let changedEarly: State = {};
  let ready: Promise<unknown> = Promise.resolve();
  let saved: Promise<unknown> = Promise.resolve();
  const listeners = new Set<(state: State | undefined) => void>();

  const show = () => {
    if (typeof page.render === 'function') page.render(state);
    for (const listener of listeners) listener(state);
  };

  /** The saved state, or null. */
  const loadData = async (): Promise<State | null> => {
    const reply = (await storage.get(KEY)) as State | null;
    // The desktop's bridge answers with a record around the value, a shared page with the value.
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
    ready = loaded.catch(() => {});
    return loaded;
  };

  const mutateState = async (change: State | ((state: State) => State | undefined)) => {
    state ??= {};
    const patch = typeof change === 'function' ? change(state) : change;
    Object.assign(state, patch);
    Object.assign(changedEarly, patch);
    show();
    await ready;
    // One after the other, so that the latest state is what stays.
    saved = saved.catch(() => {}).then(() => storage.set(KEY, state));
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
    /** Answers how to stop listening. */
    subscribe: (listener: (state: State | undefined) => void) => {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
  });
}

const block = `<script>(${installStateRuntime})();</script>`;

export const generateRuntimeScriptBlock = () => block;
