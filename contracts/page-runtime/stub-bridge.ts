import type { queryEmptyDatabase } from './empty-database.ts';

/**
 * Gives a page that runs without a desktop a `kivostrell` whose replies have the desktop's shapes.
 * Storage lasts as long as the page, and everything else is empty, so an app shows its first-run
 * state. `fixed` replaces members by their paths, and fields of the context. Runs in the page: no imports or outer variables.
 */
export function exposeStubBridge(
  fixed: Record<string, unknown>,
  query: typeof queryEmptyDatabase,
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
  };
  const replies: Record<string, (key: unknown, value: unknown) => unknown> = {
    'storage.get': (key) => ({ ...ok, value: values.get(key) ?? null }),
    'storage.set': (key, value) => void values.set(key, value),
    'storage.remove': (key) => void values.delete(key),
    'storage.list': () => ({ ...ok, keys: [...values.keys()] }),
    'db.query': (sql) => ({ ...query(sql), columns: [] }),
    'db.exec': () => ({ ...ok, changes: 0, lastInsertRowid: 0 }),
    'fs.list': () => ({ ...ok, entries: [] }),
    'system.getLocale': () => locale,
    'system.getThemeMode': () => 'light',
  };
  // The only members that do not answer with a promise.
  const immediate: Record<string, (key: unknown) => unknown> = {
    getContext: () => ({ ...context, ...(fixed.getContext as object) }),
    'storage.getCached': (key) => values.get(key) ?? null,
  };
  const reply = async (path: string, key: unknown, value: unknown) =>
    Object.hasOwn(fixed, path) ? fixed[path] : (replies[path]?.(key, value) ?? ok);
  const member = (names: string[]): unknown =>
    new Proxy(() => {}, {
      get(_, name) {
        const path = [...names, String(name)];
        if (name === 'then') return undefined;
        return fixed[path.join('.')] === true || member(path);
      },
      apply(_, __, [first, second]) {
        if (/^on([A-Z]|$)/.test(names.at(-1) ?? '')) return () => {};
        if (names[0] === 'invoke') return reply(first, second?.key, second?.value);
        const path = names.join('.');
        return path in immediate ? immediate[path]?.(first) : reply(path, first, second);
      },
    });
  for (const name of ['kivostrell', 'quarnstrell']) {
    Object.defineProperty(window, name, { value: member([]) });
  }
}
