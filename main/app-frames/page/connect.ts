import type { afterPage } from '@kivostrell/desktop-runtime';
import type { BridgeWorld } from '@kivostrell/desktop-runtime/interface';
import type { FrameMessage, HostMessage } from '../../../contracts/app-bridge/frame-messages.ts';

export interface FrameSettings {
  address: string;
  shellOrigin: string;
  hello: string;
  timeoutMs: number;
}

/** The page's transport to the shell. Sent as source text: no imports or outer variables. */
export function connectToShell(settings: FrameSettings, after: typeof afterPage): BridgeWorld {
  const { port1: port, port2: shellPort } = new MessageChannel();
  const listeners = new Map<string, Set<(payload: unknown) => void>>();
  const pending = new Map<number, (result: unknown, error?: Error) => void>();
  const post = (message: FrameMessage) => port.postMessage(message);
  let lastId = 0;

  parent.postMessage({ type: settings.hello }, settings.shellOrigin, [shellPort]);
  // Only so that apps don't take themselves for embedded; the origin is what keeps them apart.
  for (const [name, value] of Object.entries({ parent: window, top: window, frameElement: null })) {
    Reflect.defineProperty(window, name, { value, writable: false, configurable: false });
  }
  const end = () => post({ type: 'kivo:gone' });
  addEventListener('pagehide', end);
  addEventListener('load', () => {
    post({ type: 'kivo:ready' });
    // Last of all listeners: the app may save something as its page goes.
    removeEventListener('pagehide', end);
    addEventListener('pagehide', end);
  });
  // As in a view, the page stays among its own files, and all other links open outside.
  const leadsOut = (url: string) =>
    !/^(?:about|blob|data|file|javascript):/.test(url) && new URL(url).origin !== location.origin;
  const openLink = (event: MouseEvent) => {
    const link = event.composedPath().find((one) => one instanceof HTMLAnchorElement);
    if (!link || event.defaultPrevented || !leadsOut(link.href)) return;
    event.preventDefault();
    post({ type: 'kivo:open-link', url: link.href });
  };
  addEventListener('click', (event) => after(event, openLink), true);
  // Scripts navigate without a click.
  navigation.addEventListener('navigate', (event) => {
    const { url } = event.destination;
    if (!leadsOut(url)) return;
    event.preventDefault();
    post({ type: 'kivo:open-link', url });
  });

  port.onmessage = ({ data }: MessageEvent<HostMessage>) => {
    if (data.type === 'kivo:reply') {
      pending.get(data.id)?.(data.result, data.error ? new Error(data.error) : undefined);
      return;
    }
    for (const listener of [...(listeners.get(data.channel) ?? [])]) {
      try {
        listener(data.payload);
      } catch (error) {
        reportError(error);
      }
    }
  };

  return {
    address: settings.address,
    call: (channel, ...args) =>
      new Promise((resolve, reject) => {
        // There is no view for the main process to reload.
        if (channel === 'app-view:reload-calling-app') {
          location.reload();
          return resolve({ ok: true });
        }
        const id = ++lastId;
        post({ type: 'kivo:call', id, channel, args });
        const settle = (result: unknown, error?: Error) => {
          clearTimeout(timer);
          pending.delete(id);
          if (error) reject(error);
          else resolve(result);
        };
        const timer = setTimeout(() => {
          const details = { code: 'TIMEOUT', action: args[0] };
          settle(undefined, Object.assign(new Error('Bridge invoke timeout'), details));
        }, settings.timeoutMs);
        pending.set(id, settle);
      }),
    send: (channel, ...args) => post({ type: 'kivo:send', channel, args }),
    on(channel, listener) {
      const entry = (payload: unknown) => listener(payload);
      const entries = listeners.get(channel) ?? new Set();
      listeners.set(channel, entries.add(entry));
      return () => void entries.delete(entry);
    },
    expose(names, value) {
      for (const name of [names].flat()) {
        Object.defineProperty(window, name, { value, enumerable: true });
      }
    },
    dispatch: (type, detail) => void dispatchEvent(new CustomEvent(type, { detail })),
  };
}
