import type { BridgeWorld, Remove } from '../interface.ts';
import type { WorldLink } from './world-link.ts';

export interface BridgeConfig {
  /** Identifies the page to the main process. Only the bridge's world knows it. */
  token: string;
  /** Pages from other domains use the debugger's pipe, because they may not connect to loopback. */
  ownDomains: string[];
  /** Hosts in which each top-level folder has its own subdomain. */
  hostsApart: string[];
  /** The debugger binding that sends over the pipe. */
  bindingName: string;
}

/** Reports an event that the runtime itself needs, such as a key press. */
export type Notify = (kind: string, detail: unknown) => void;

interface BridgeCore extends BridgeWorld {
  notice: Notify;
}

/** The transport from a page to the main process. Runs in the bridge scripts' world. */
export function openBridge(
  config: BridgeConfig,
  link: WorldLink,
  {
    address,
    isBridged,
    onNotice,
  }: { address: string; isBridged: boolean; onNotice: (detail: unknown) => void },
): BridgeCore {
  const listeners = new Map<string, Set<(payload: unknown) => void>>();
  const waiting = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>();
  let lastId = 0;
  let post: ((text: string) => void) | undefined;
  let queue: string[] = [];

  // Byte arrays are serialised as base64. Older browsers fall back to the JSON form of Node's
  // `Buffer`, which is far slower. This patches only the bridge world's prototype.
  Object.defineProperty(Uint8Array.prototype, 'toJSON', {
    value(this: Uint8Array & { toBase64?(): string }) {
      const base64 = this.toBase64?.();
      return base64 ? { type: 'Buffer', base64 } : { type: 'Buffer', data: [...this] };
    },
  });
  function parse(text: string) {
    if (!text.includes('{"type":"Buffer",')) return JSON.parse(text);
    return JSON.parse(text, (_key, value) => {
      if (value?.type !== 'Buffer') return value;
      if (typeof value.base64 === 'string') return decodeBase64(value.base64);
      return Array.isArray(value.data) ? new Uint8Array(value.data) : value;
    });
  }
  function decodeBase64(base64: string): Uint8Array {
    const text = atob(base64);
    const bytes = new Uint8Array(text.length);
    for (let at = 0; at < text.length; at++) bytes[at] = text.charCodeAt(at);
    return bytes;
  }

  function receive(text: string): void {
    const [id, head, body] = parse(text);
    if (id === -1) {
      onNotice(head);
      return;
    }
    if (id === 0) {
      for (const listener of [...(listeners.get(head) ?? [])]) {
        // A listener that throws must not stop the others, and its error must still be reported.
        try {
          listener(body);
        } catch (error) {
          reportError(error);
        }
      }
      return;
    }
    const promise = waiting.get(id);
    waiting.delete(id);
    if (head) promise?.resolve(body);
    else promise?.reject(new Error(body));
  }

  function open(send: (text: string) => void): void {
    post = send;
    send(JSON.stringify([config.token, location.href, window === top, isBridged]));
    for (const text of queue) send(text);
    queue = [];
  }

  function openPipe(): void {
    const scope = window as unknown as Record<string, (text: string) => void>;
    scope.receive = receive;
    open((text) => scope[config.bindingName]?.(text));
  }

  function openSocket(): void {
    const socket = new WebSocket(`wss://${location.host}/`);
    // Sending a large string blocks the page for up to a second; a blob is sent in the background.
    const longText = 1_000_000;
    socket.onopen = () =>
      open((text) => socket.send(text.length < longText ? text : new Blob([text])));
    socket.onmessage = ({ data }) => receive(data);
    // The page's content policy forbids the socket, or the network service has restarted.
    socket.onclose = () => {
      if (post) {
        for (const { reject } of waiting.values())
          reject(new Error('CONNECTION_LOST: the connection was lost'));
        waiting.clear();
      }
      openPipe();
    };
  }

  function write(id: number, channel: string, args: unknown[]): void {
    const message: unknown[] = [id, channel, args];
    if (args.includes(undefined)) {
      message.push(args.flatMap((arg, index) => (arg === undefined ? [index] : [])));
    }
    const text = JSON.stringify(message);
    if (post) post(text);
    else queue.push(text);
  }

  // A frame without a bridge script sends little, so the pipe is enough.
  const isOwn = config.ownDomains.some((domain) => location.host.endsWith(`.${domain}`));
  if (isBridged && isOwn) openSocket();
  else openPipe();

  return {
    address,
    call: (channel, ...args) =>
      new Promise((resolve, reject) => {
        const id = ++lastId;
        waiting.set(id, { resolve, reject });
        write(id, channel, args);
      }),
    send: (channel, ...args) => write(0, channel, args),
    notice: (kind, detail) => write(-1, kind, [detail]),
    on(channel, listener): Remove {
      const entry = (payload: unknown) => listener(payload);
      const entries = listeners.get(channel) ?? new Set();
      listeners.set(channel, entries.add(entry));
      return () => {
        entries.delete(entry);
      };
    },
    ...link,
  };
}
