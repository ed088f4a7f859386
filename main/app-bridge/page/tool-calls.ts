import type { BridgeWorld } from '@kivostrell/desktop-runtime/interface';
import type { Untyped } from './calls.ts';

/**
 * Hands the agent's tool calls to the page's handler, once the page is ready for them. Sent as source
 * text: no imports or outer variables.
 */
export function answerToolCalls(bridge: BridgeWorld): void {
  const channel = 'kivostrell:agent:invoke-tool';
  /** Longer than the main process waits: it only releases the call on this side. */
  const safetyMs = 90_000;
  const readyAfterLoadMs = 250;
  let queue: unknown[] | undefined = [];

  function markReady(): void {
    const waiting = queue ?? [];
    queue = undefined;
    for (const message of waiting) dispatch(message);
  }

  function dispatch(message: Untyped): void {
    const { invokeId, name, args } = message ?? {};
    if (typeof invokeId !== 'string' || typeof name !== 'string') return;
    let isSettled = false;
    const settle = (outcome: object) => {
      if (!isSettled) bridge.send(`${channel}:reply`, { invokeId, ...outcome });
      isSettled = true;
      clearTimeout(timer);
    };
    const unanswered =
      'bridge-proxy: kivoapp handler did not call resolve() within renderer-side window';
    const timer = setTimeout(() => settle({ error: { message: unanswered } }), safetyMs);
    const reject = (error: Untyped) =>
      settle({ error: { message: String(error?.message || error) } });
    const answer = (result: unknown) => {
      try {
        settle({ result });
      } catch (error) {
        // The result cannot be sent, for example because it holds a function.
        reject(error);
      }
    };
    const resolve = (result: Untyped) => {
      if (typeof result?.then === 'function') result.then(answer, reject);
      else answer(result);
    };
    bridge.dispatch('kivo:agent:invoke-tool', { name, args, resolve, reject });
  }

  bridge.on(channel, (message) => (queue ? queue.push(message) : dispatch(message)));
  addEventListener('kivo:agent:tools-ready', markReady);
  addEventListener('load', () => setTimeout(markReady, readyAfterLoadMs), { once: true });
}
