import type { BridgeWorld, Remove } from '../interface.ts';
import type { WorldLink } from './world-link.ts';

export interface BridgeConfig {
  /** Tells the main process which page speaks. Only the bridge's world knows it. */
  token: string;
  /** Pages from anywhere else speak through the debugger's pipe: they may not reach this computer. */
  ownDomains: string[];
  /** Hosts of ours in which each folder has a name of its own in front. */
  hostsApart: string[];
  /** The function that leads to the pipe. */
  bindingName: string;
}

/** Tells what the runtime itself wants to know of the page, such as keys. */
export type Notify = (kind: string, detail: unknown) => void;

export interface BridgeCore extends BridgeWorld {
  notice: Notify;
}

/**
 * The road from a page to the main process. Runs in the bridge scripts' world; its text is sent
 * there, so it may use nothing from outside of itself.
 */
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

  // JSON has no bytes: on the way they look like a `Buffer` of the main process. Only this world's
  // own arrays change.
  Object.defineProperty(Uint8Array.prototype, 'toJSON', {
    value(this: Uint8Array) {
      return { type: 'Buffer', data: [...this] };
    },
  });
  function parse(text: string) {
    if (!text.includes('{"type":"Buffer","data":[')) return JSON.parse(text);
    return JSON.parse(text, (_key, value) =>
      value?.type === 'Buffer' && Array.isArray(value.data) ? new Uint8Array(value.data) : value,
    );
  }

  function receive(text: string): void {
    const [id, head, body] = parse(text);
    if (id === -1) {
      onNotice(head);
      return;
    }
    if (id === 0) {
      for (const listener of [...(listeners.get(head) ?? [])]) {
        // One listener that throws must neither silence the others nor its own error.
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
    // A text is sent at once, which takes a second for an attached file; a blob beside the page.
    const longText = 1_000_000;
    socket.onopen = () =>
      open((text) => socket.send(text.length < longText ? text : new Blob([text])));
    socket.onmessage = ({ data }) => receive(data);
    // The page's own rules forbid connections, or the network broke down under it.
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

  // A frame without a bridge script has little to say; the pipe does for it.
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
    expose: link.expose,
  };
}
