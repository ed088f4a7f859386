// A page's end of the agent channel.
import type { AgentEvent } from '../transcript.ts';
import { AGENT_CHANNEL, decode, encode, type TransportFrame } from './frames.ts';

type Listener = (event: unknown, frame: TransportFrame) => void;

/** `__kivostrellAgentIpc`, which a page gets from its bridge script. */
export interface AgentIpcShim {
  send(channel: string, frame: TransportFrame): void;
  on(channel: string, listener: Listener): void;
  off?(channel: string, listener: Listener): void;
}

export interface RequestOptions {
  /** In milliseconds. The host is not told of a timeout or an abort. */
  timeout?: number;
  signal?: AbortSignal;
}

export interface Transport {
  request<Result>(method: string, params: unknown, options?: RequestOptions): Promise<Result>;
  /** Events follow the last acknowledged one. Returns a function that unsubscribes. */
  subscribe(sessionId: string, handler: (event: AgentEvent) => void): () => void;
  ack(sessionId: string, seq: number): void;
  close(): void;
}

export function createDesktopIpcClient(ipc: AgentIpcShim): Transport {
  const requests = new Map<string, PromiseWithResolvers<unknown>>();
  const subscriptions = new Set<{ sessionId: string; handler(event: AgentEvent): void }>();
  const acknowledged = new Map<string, number>();

  const receive: Listener = (_event, frame) => {
    if (frame?.kind === 'rpc.res') settle(frame);
    else if (frame?.kind === 'event') deliver(decode(frame.payload) as AgentEvent);
  };
  ipc.on(AGENT_CHANNEL, receive);

  function settle({ id, ok, payload }: Extract<TransportFrame, { kind: 'rpc.res' }>): void {
    const request = requests.get(id);
    try {
      const value = decode(payload);
      if (!ok) throw new Error((value as { message: string }).message);
      request?.resolve(value);
    } catch (error) {
      request?.reject(error);
    }
  }

  function deliver(event: AgentEvent): void {
    for (const { sessionId, handler } of subscriptions) {
      try {
        if (sessionId === event.sessionId) handler(event);
      } catch (error) {
        console.warn('[agent-client] an event handler threw:', error);
      }
    }
  }

  function ack(sessionId: string, seq: number): void {
    acknowledged.set(sessionId, Math.max(seq, acknowledged.get(sessionId) ?? 0));
    ipc.send(AGENT_CHANNEL, { kind: 'ack', sessionId, seq });
  }

  return {
    async request<Result>(method: string, params: unknown, options: RequestOptions = {}) {
      const { timeout = 0, signal } = options;
      if (signal?.aborted) throw new Error('aborted');
      const id = crypto.randomUUID();
      const request = Promise.withResolvers<unknown>();
      const onAbort = () => request.reject(new Error('aborted'));
      const onTimeout = () =>
        request.reject(new Error(`rpc timeout after ${timeout}ms (method=${method})`));
      const timer = timeout > 0 ? setTimeout(onTimeout, timeout) : undefined;
      signal?.addEventListener('abort', onAbort);
      requests.set(id, request);
      try {
        ipc.send(AGENT_CHANNEL, { kind: 'rpc.req', id, method, params: encode(params) });
        return (await request.promise) as Result;
      } finally {
        requests.delete(id);
        clearTimeout(timer);
        signal?.removeEventListener('abort', onAbort);
      }
    },
    subscribe(sessionId, handler) {
      const subscription = { sessionId, handler };
      subscriptions.add(subscription);
      ack(sessionId, acknowledged.get(sessionId) ?? 0);
      return () => void subscriptions.delete(subscription);
    },
    ack,
    close() {
      ipc.off?.(AGENT_CHANNEL, receive);
      subscriptions.clear();
      for (const { reject } of requests.values()) reject(new Error('transport closed'));
    },
  };
}
