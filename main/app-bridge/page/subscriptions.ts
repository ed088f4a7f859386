import type { BridgeWorld } from '@kivostrell/desktop-runtime/interface';
import type { StreamEvent } from '../../../contracts/app-bridge/page-messages.ts';
import type { Callback, Calls, Untyped } from './calls.ts';
import type { Context } from './context.ts';

/**
 * The members of the page global that deliver events, keyed by their paths. Sent as source text: no
 * imports or outer variables.
 */
export function createSubscriptions(
  bridge: BridgeWorld,
  { invoke }: Calls,
  { declaresAny }: Context,
  feishuCapabilities: { all: readonly string[]; events: readonly string[] },
): Record<string, Callback> {
  const nothing = () => {};

  const onEvent = (name: string, listener: (data: Untyped) => void) =>
    bridge.on('kivo:event', (message: Untyped) => {
      if (message?.event === name) listener(message.data);
    });

  /** A callback's failure never reaches the other subscribers. */
  const guarded = (callback: Callback, logTag?: string) => async (data: unknown) => {
    try {
      await callback(data);
    } catch (error) {
      if (logTag) console.error(logTag, error);
    }
  };

  /** The wakes that arrive before the app listens: it may still be loading its data. */
  let earlyWakes: unknown[] | undefined = [];
  onEvent('system:wake', (wake) => earlyWakes?.push(wake));

  function listenForWakes(callback: Callback): () => void {
    const listener = guarded(callback, '[kivostrell:lifecycle:onWake] listener error:');
    for (const wake of earlyWakes ?? []) void listener(wake);
    earlyWakes = undefined;
    return onEvent('system:wake', listener);
  }

  /** Delivers every record of a thread once and in order, also those from before the call. */
  function followStream(threadId: string, callback: Callback): () => void {
    let highestSeq = 0;
    let hasEnded = false;
    // Live records wait for the replay, or they would make the earlier ones count as duplicates.
    let held: StreamEvent[] | undefined = [];
    const deliver = (record: StreamEvent) => {
      const seq = typeof record.seq === 'number' ? record.seq : 0;
      if (hasEnded || (seq > 0 && seq <= highestSeq)) return;
      highestSeq = Math.max(highestSeq, seq);
      void guarded(callback)(record);
    };
    const stop = onEvent('process:stream', (record) => {
      if (record?.threadId !== threadId) return;
      if (held) held.push(record);
      else deliver(record);
    });
    void invoke('host.process.stream.replay', { threadId })
      .catch((error: Error) => {
        console.warn(
          `[processStream.onEvent] replay failed for thread ${threadId} — live-only mode: ${error.message}`,
        );
      })
      .then((reply) => {
        const records = [...(Array.isArray(reply?.events) ? reply.events : []), ...(held ?? [])];
        held = undefined;
        for (const record of records) deliver(record);
      });
    return () => {
      hasEnded = true;
      stop();
    };
  }

  async function listenOnLan(options: Untyped) {
    const port = options?.port;
    const answer = invoke('ws.listen', options);
    // A peer may connect before the answer arrives and the app has set its callback.
    let ready: Promise<void> | undefined = answer
      .catch(nothing)
      .then(() => new Promise((resolve) => setTimeout(resolve)));
    void ready.then(() => {
      ready = undefined;
    });
    const messageCallbacks = new Map<string, Callback>();
    let connectionCallback: Callback | undefined;
    const connectionOf = (connId: string) => ({
      send: (data: unknown) => invoke('ws.listen.send', { port, connId, data }),
      close: () => invoke('ws.listen.close_conn', { port, connId }),
      onMessage: (callback: Callback) => void messageCallbacks.set(connId, callback),
    });
    const onOwn = (name: string, listener: (data: Untyped) => void) =>
      onEvent(`ws:listen:${name}`, (data) => {
        if (data?.port !== port) return;
        if (ready) void ready.then(() => listener(data));
        else listener(data);
      });
    const stops = [
      onOwn('connection', ({ connId, remoteAddr, origin }) =>
        connectionCallback?.(connectionOf(connId), { remoteAddr, origin }),
      ),
      onOwn('message', ({ connId, data, type }) => messageCallbacks.get(connId)?.(data, type)),
      onOwn('close', ({ connId }) => messageCallbacks.delete(connId)),
    ];
    const stopEvents = () => {
      for (const stop of stops) stop();
    };
    const reply = await answer.catch((error) => {
      stopEvents();
      throw error;
    });
    if (reply?.__error) {
      stopEvents();
      throw Object.assign(new Error(reply.message || 'ws.listen failed'), { code: reply.__error });
    }
    return {
      onConnection(callback: Callback) {
        connectionCallback = callback;
      },
      async close() {
        stopEvents();
        await invoke('ws.listen.stop', { port });
      },
    };
  }

  function claimFeishuChats(input: unknown): () => void {
    if (!declaresAny(feishuCapabilities.events)) return nothing;
    invoke('connectors.feishu.events.subscribe', input ?? {}).catch(nothing);
    let isReleased = false;
    return () => {
      if (!isReleased) invoke('connectors.feishu.events.unsubscribe', {}).catch(nothing);
      isReleased = true;
    };
  }

  const onFeishu = (channel: string, needs: readonly string[]) => (callback: unknown) =>
    declaresAny(needs) && typeof callback === 'function'
      ? bridge.on(channel, callback as Callback)
      : nothing;

  return {
    onEvent: (type, callback) =>
      type === 'kivoapp_push'
        ? onEvent('agent:push', guarded(callback, '[kivostrell:agent:push] listener error:'))
        : nothing,
    'a2a.onEvent': (callback) => {
      invoke('a2a.subscribe', {}).catch((error) =>
        console.error('[kivostrell:a2a] subscribe failed:', error),
      );
      return onEvent('a2a:event', guarded(callback, '[kivostrell:a2a] listener error:'));
    },
    'lifecycle.onWake': listenForWakes,
    'processStream.onEvent': followStream,
    'ws.listen': listenOnLan,
    'browser.onWcvEvent': (handler) =>
      bridge.on(
        'kivo:browser-tab-event',
        guarded(handler, '[browser-bridge] onWcvEvent handler threw:'),
      ),
    'connectors.feishu.onStatus': onFeishu('feishu:status', feishuCapabilities.all),
    'connectors.feishu.events.onEvent': onFeishu('feishu:event', feishuCapabilities.events),
    'connectors.feishu.events.subscribe': claimFeishuChats,
  };
}
