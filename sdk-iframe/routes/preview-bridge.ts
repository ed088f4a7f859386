// A preview is a plain web page, but apps call `kivostrell` as they start. This stand-in lets them
// show their first-run state: values last as long as the page, and all that reaches outside fails.
import { PAGE_MEMBERS, type PageMembers } from '../../contracts/app-bridge/page-members.ts';
import { queryEmptyDatabase } from '../../contracts/page-runtime/empty-database.ts';

export const buildPreviewBridge = () =>
  `<script>(${installPreviewBridge})(${JSON.stringify(PAGE_MEMBERS)}, ${queryEmptyDatabase})</script>`;

/** Runs in the page. */
function installPreviewBridge(members: PageMembers, query: typeof queryEmptyDatabase): void {
  type Payload = Record<string, unknown>;
  const values = new Map<unknown, unknown>();
  const locale = navigator.language.startsWith('zh') ? 'zh-CN' : 'en';
  const context = { device: 'desktop', capabilities: [], locale, theme: null, launchParams: null };
  const answers: Record<string, (payload: Payload) => unknown> = {
    get: ({ key }) => ({ ok: true, value: values.get(key) ?? null }),
    set({ key, value }) {
      values.set(key, value);
      return { ok: true };
    },
    remove({ key }) {
      values.delete(key);
      return { ok: true };
    },
    list: ({ prefix }) => {
      const keys = [...values.keys()].map(String).sort();
      return { ok: true, keys: keys.filter((key) => key.startsWith(String(prefix ?? ''))) };
    },
    query: ({ sql }) => query(sql),
    exec: () => ({ ok: true, changes: 0, lastInsertRowid: 0 }),
    getLocale: () => locale,
    getThemeMode: () => 'light',
  };
  async function invoke(action: string, payload: Payload = {}): Promise<unknown> {
    const answer = answers[/^(?:storage|host\.storage|db|system)\.(\w+)$/.exec(action)?.[1] ?? ''];
    const message = `${action} is not available in the preview`;
    return answer ? answer(payload) : { __error: 'PERMISSION_DENIED', message };
  }

  const subscribe = () => () => {};
  const bridge: Payload = {
    invoke,
    getContext: () => context,
    onEvent: subscribe,
    storage: { getCached: (key: string) => values.get(key) ?? null },
    lifecycle: { onWake: subscribe },
    a2a: { onEvent: subscribe },
    processStream: { onEvent: subscribe },
  };
  for (const [path, [action, ...fields]] of Object.entries(members)) {
    const names = path.split('.');
    const last = names.pop() ?? '';
    let family = bridge;
    for (const name of names) {
      family[name] ??= {};
      family = family[name] as Payload;
    }
    family[last] = (...args: unknown[]) =>
      invoke(action, Object.fromEntries(fields.map((field, at) => [field, args[at]])));
  }
  Object.assign(window, { kivostrell: bridge, quarnstrell: bridge });
  // The user writes in the chat beside it, and enters the preview by a click.
  const { focus } = HTMLElement.prototype;
  HTMLElement.prototype.focus = function (options) {
    if (navigator.userActivation.hasBeenActive) focus.call(this, options);
  };
  addEventListener('load', () => {
    dispatchEvent(new CustomEvent('kivostrell:init', { detail: context }));
    dispatchEvent(new CustomEvent('kivostrell:storage-init', { detail: {} }));
  });
}
