import type { BridgeWorld } from '@kivostrell/desktop-runtime/interface';
import type { Callback, Calls, Untyped } from './calls.ts';
import type { Context } from './context.ts';

/**
 * Connects the page to agents: the transport shim, and the members for tools and sessions, keyed by
 * their paths. Sent as source text: no imports or outer variables.
 */
export function linkAgents(
  bridge: BridgeWorld,
  { request, send }: Calls,
  { getContext }: Context,
): Record<string, Callback> {
  const transport = 'kivostrell.agent';
  const toolTimeoutMs = { fallback: 60_000, ceiling: 600_000 };
  const subscriptions = new WeakMap<Callback, () => void>();
  const acknowledged = new Map<string, number>();

  bridge.expose('__kivostrellAgentIpc', {
    send(channel: string, frame: Untyped) {
      if (channel !== transport) {
        return console.warn('[app-bridge][agent-ipc] blocked channel:', channel);
      }
      if (typeof frame?.kind === 'string') {
        console.info('[app-bridge][agent-ipc] send', describeFrame(frame));
      }
      send(transport, frame);
    },
    on(channel: string, listener: Callback) {
      if (channel !== transport) return;
      subscriptions.get(listener)?.();
      const stop = bridge.on(transport, (frame) => void listener(undefined, frame));
      subscriptions.set(listener, stop);
    },
    off(channel: string, listener: Callback) {
      if (channel === transport) subscriptions.get(listener)?.();
    },
  });

  function describeFrame({ kind, method, id, sessionId, seq }: Untyped): string {
    if (kind === 'rpc.req') return `rpc.req ${method ?? 'unknown'}#${id}`;
    return kind === 'ack' ? `ack ${sessionId}:${seq}` : kind;
  }

  /** The first acknowledgement of a session also tells the host where to resume. */
  function acknowledge(sessionId: string, seq = acknowledged.get(sessionId) ?? 0): void {
    acknowledged.set(sessionId, Math.max(seq, acknowledged.get(sessionId) ?? 0));
    send(transport, { kind: 'ack', sessionId, seq });
  }

  function followSession(sessionId: unknown, handler: unknown): () => void {
    if (typeof sessionId !== 'string' || !sessionId || typeof handler !== 'function') {
      return () => {};
    }
    acknowledge(sessionId);
    return bridge.on(transport, (frame: Untyped) => {
      if (frame?.kind !== 'event') return;
      const event = typeof frame.payload === 'string' ? JSON.parse(frame.payload) : frame.payload;
      if (event?.sessionId !== sessionId) return;
      try {
        handler(event);
      } catch {
        // The event counts as delivered.
      }
      if (typeof event.seq === 'number') acknowledge(sessionId, event.seq);
    });
  }

  async function forApp(given: unknown, ask: (appId: unknown) => Promise<unknown>) {
    const { manifest } = getContext();
    const appId = given || manifest?.app_id || manifest?.id;
    if (appId) return ask(appId);
    const error = { code: 'E_PARAM', message: 'MCP_APP_ID_UNAVAILABLE', retryable: false };
    return { ok: false, error: { ...error, origin: 'app-bridge' } };
  }

  return {
    'browser.onAgentEvent': followSession,
    getTools: (appId) => forApp(appId, (app_id) => request('mcp:apps:get_tools', { app_id })),
    callTool: (tool_name, args, options) =>
      forApp(options?.app_id, (app_id) => {
        const wanted = options?.timeout_ms > 0 ? options.timeout_ms : toolTimeoutMs.fallback;
        return request('mcp:tool:call', {
          v: 1,
          id: crypto.randomUUID(),
          ts: new Date().toISOString(),
          channel: 'tool:call',
          app_id,
          tool_name,
          args: args ?? {},
          timeout_ms: Math.min(wanted, toolTimeoutMs.ceiling),
        });
      }),
  };
}
