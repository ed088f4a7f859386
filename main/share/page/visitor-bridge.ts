import type { ClientConstants } from './rpc-client.ts';
import type { StateTransfer } from './state-transfer.ts';
import type { InvokeHost } from './visitor-connection.ts';

/**
 * Runs in the page. Offers the members of the desktop's bridge with the desktop's reply shapes, so
 * that an app runs unchanged: storage goes to the host, and most other actions fail as values.
 */
export function exposeVisitorBridge(
  invokeHost: InvokeHost,
  { members, browserMembers, stateKey, notSupported }: ClientConstants,
  state: StateTransfer,
): void {
  type Payload = Record<string, unknown>;
  const ok = { ok: true };
  const darkMode = matchMedia('(prefers-color-scheme: dark)');
  const themeMode = () => (darkMode.matches ? 'dark' : 'light');
  const getLocale = () => (/^zh/i.test(navigator.language) ? 'zh-CN' : 'en');

  // The state runtime's key names the one snapshot that all visitors have in common.
  const actions: Record<string, (payload: Payload) => unknown> = {
    'storage.get': async ({ key }) =>
      key === stateKey
        ? { ...ok, ...(await state.load()) }
        : { ...ok, value: await invokeHost('storage.get', { key }) },
    'storage.set': ({ key, value, revision, saveId }) => {
      if (key !== stateKey) return invokeHost('storage.set', { key, value });
      if (revision === undefined) return invokeHost('mutateState', { value });
      return state.save(value, { revision, saveId });
    },
    'storage.remove': ({ key }) =>
      key === stateKey ? invokeHost('mutateState') : invokeHost('storage.remove', { key }),
    'storage.list': async ({ prefix }) => ({
      ...ok,
      keys: await invokeHost('storage.list', { prefix }),
    }),
    'system.getLocale': getLocale,
    'system.getThemeMode': themeMode,
  };

  const invoke = async (action: string, payload?: Payload) => {
    const name = String(action).replace(/^(host\.storage|db)\./, 'storage.');
    if (!Object.hasOwn(actions, name)) {
      return { __error: notSupported, message: `${action} is not available through a share link` };
    }
    try {
      return await actions[name]?.(payload ?? {});
    } catch (error) {
      const { code = 'INVALID_PAYLOAD', message } = error as Error & { code?: string };
      return { __error: code, message };
    }
  };

  const sending =
    ([action = '', ...fields]: readonly string[]) =>
    (...args: unknown[]) =>
      invoke(action, Object.fromEntries(fields.map((field, index) => [field, args[index]])));
  const refused = ['reloadApp', 'getTools', 'callTool', ...browserMembers];
  // No event of the desktop reaches a visitor, but apps subscribe as their scripts start.
  const subscriptions = [
    ...['on', 'onEvent', 'a2a.onEvent', 'lifecycle.onWake', 'processStream.onEvent'],
    ...['browser.onWcvEvent', 'browser.onAgentEvent', 'connectors.feishu.onStatus'],
    ...['connectors.feishu.events.onEvent', 'connectors.feishu.events.subscribe'],
  ];
  const functions: Record<string, (...args: never[]) => unknown> = {
    ...Object.fromEntries(refused.map((path) => [path, sending([path])])),
    ...Object.fromEntries(Object.entries(members).map(([path, row]) => [path, sending(row)])),
    ...Object.fromEntries(subscriptions.map((path) => [path, () => () => {}])),
    'storage.keys': sending(['storage.list', 'prefix']),
    'storage.getCached': () => null,
    // Unlike the other calls, this one rejects in the desktop too.
    'ws.listen': async () => {
      const message = 'ws.listen is not available through a share link';
      throw Object.assign(new Error(message), { code: notSupported });
    },
    getContext: () => ({
      theme: { mode: themeMode() },
      manifestV2: null,
      device: 'desktop',
      capabilities: [],
      locale: getLocale(),
      launchParams: null,
    }),
    invoke,
  };
  const bridge: Payload = {};
  const groups = new Set([bridge]);
  for (const [path, member] of Object.entries(functions)) {
    const names = path.split('.');
    const last = names.pop() ?? '';
    let group = bridge;
    for (const name of names) {
      group[name] ??= {};
      group = group[name] as Payload;
      groups.add(group);
    }
    group[last] = member;
  }
  for (const group of groups) Object.freeze(group);
  for (const name of ['kivostrell', 'quarnstrell']) {
    Object.defineProperty(window, name, { value: bridge, enumerable: true });
  }
  Object.defineProperty(window, '__kivostrellShareRpcInvoke', { value: invokeHost });

  // Apps name their entries by it. Browsers lack it on pages without TLS, such as a local link's.
  if (!crypto.randomUUID) {
    const randomUUID = () => URL.createObjectURL(new Blob()).slice(-36);
    Object.defineProperty(crypto, 'randomUUID', { value: randomUUID });
  }

  const applyTheme = () => {
    for (const mode of ['dark', 'light']) {
      document.documentElement.classList.toggle(mode, mode === themeMode());
    }
  };
  applyTheme();
  darkMode.addEventListener('change', applyTheme);

  // Links from older versions carry the share token, which must not stay in the address bar.
  try {
    if (/[?&]st=/.test(location.search)) {
      history.replaceState(null, '', location.pathname + location.hash);
    }
  } catch {
    // A sandboxed frame may not change its address.
  }
}
