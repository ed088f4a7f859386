import type { queryEmptyDatabase } from './empty-database.ts';

interface StubReplies {
  /** Replaces members by their paths, and fields of the context. */
  fixed?: Record<string, unknown>;
  /** Answers all that a page without a desktop cannot do. */
  otherwise?: object;
}

/**
 * Gives a page that runs without a desktop a `kivostrell` whose replies have the desktop's shapes.
 * Storage lasts as long as the page, and everything else is empty, so an app shows its first-run
 * state. Runs in the page: no imports or outer variables.
 */
export function exposeStubBridge(
  query: typeof queryEmptyDatabase,
  { fixed = {}, otherwise = { ok: true } }: StubReplies,
): void {
  const values = new Map<unknown, unknown>();
  const ok = { ok: true };
  const locale = /^zh/i.test(navigator.language) ? 'zh-CN' : 'en';
  const context = {
    theme: { mode: 'light', isDark: false },
    device: 'desktop',
    capabilities: [],
    locale,
    launchParams: null,
    ...(fixed.getContext as object),
  };
  const replies: Record<string, (argument: unknown, value: unknown) => unknown> = {
    'storage.get': (key) => ({ ...ok, value: values.get(key) ?? null }),
    'storage.set': (key, value) => void values.set(key, value),
    'storage.remove': (key) => void values.delete(key),
    'storage.list': (prefix) => {
      const keys = [...values.keys()].map(String).sort();
      return { ...ok, keys: keys.filter((key) => key.startsWith(String(prefix ?? ''))) };
    },
    'db.query': (sql) => ({ ...query(sql), columns: [] }),
    'db.exec': () => ({ ...ok, changes: 0, lastInsertRowid: 0 }),
    'fs.list': () => ({ ...ok, entries: [] }),
    'system.getLocale': () => locale,
    'system.getThemeMode': () => 'light',
  };
  // The only members that do not answer with a promise.
  const immediate: Record<string, (key: unknown) => unknown> = {
    getContext: () => context,
    'storage.getCached': (key) => values.get(key) ?? null,
  };
  const reply = async (path: string, argument: unknown, value: unknown) => {
    if (Object.hasOwn(fixed, path)) return fixed[path];
    // These reach the same entries.
    const known =
      replies[path.replace(/^(?:host\.storage|db)\.(?=[gs]et$|remove|list)/, 'storage.')];
    return known ? (known(argument, value) ?? ok) : otherwise;
  };
  const member = (names: string[]): unknown =>
    new Proxy(() => {}, {
      get(_, name) {
        const path = [...names, String(name)];
        if (name === 'then') return undefined;
        return fixed[path.join('.')] === true || member(path);
      },
      apply(_, __, [first, second]) {
        if (/^on([A-Z]|$)/.test(names.at(-1) ?? '')) return () => {};
        if (names[0] === 'invoke') {
          const { key, sql, prefix, value } = second ?? {};
          return reply(first, key ?? sql ?? prefix, value);
        }
        const path = names.join('.');
        return path in immediate ? immediate[path]?.(first) : reply(path, first, second);
      },
    });
  for (const name of ['kivostrell', 'quarnstrell']) {
    Object.defineProperty(window, name, { value: member([]) });
  }
  addEventListener('load', () => {
    dispatchEvent(new CustomEvent('kivostrell:init', { detail: context }));
    dispatchEvent(new CustomEvent('kivostrell:storage-init', { detail: {} }));
  });
}
