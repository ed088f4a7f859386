import { randomUUID } from 'node:crypto';
import { modelActions } from '../../../contracts/app-bridge/actions/desktop.ts';
import { BridgeError } from '../../../contracts/app-bridge/errors.ts';
import { RateLimit } from '../../core/rate-limit.ts';
import { getLlmConfig } from '../../engine-bridge/engine-bridge.ts';
import { callModelForApp } from '../../runtime/app-inference.ts';
import { defineFamily } from '../family.ts';
import { toModelCallError } from '../model-call-error.ts';

const completions = new RateLimit(10, 60_000);
const defaultMaxTokens = 4096;

export const modelFamily = defineFamily(modelActions, {
  'llm:complete': async (request, { appId, frame }) => {
    if (!completions.allows(appId)) {
      throw new BridgeError('RATE_LIMITED', 'At most 10 completions a minute');
    }
    const cfg = getLlmConfig();
    if (!cfg) throw new BridgeError('LLM_ERROR', 'No model is configured');
    const { system, prompt, messages = [], maxTokens = defaultMaxTokens, temperature } = request;
    const { executeStreamingLlmCall } = await import('../../engine-bridge/llm/streaming-call.ts');
    const conversation = [
      ...(system ? [{ role: 'system' as const, content: system }] : []),
      ...messages,
      ...(prompt ? [{ role: 'user' as const, content: prompt }] : []),
    ];
    const text = conversation.map(({ content }) => content).join('');
    // Nobody would read the answer of a page that is gone, but the user would pay for it.
    const abandoned = new AbortController();
    const stopWatching = frame.onGone(() => abandoned.abort());
    const complete = async () => {
      const result = await executeStreamingLlmCall({
        cfg,
        messages: conversation,
        maxTokens,
        temperature,
        appId,
        traceId: randomUUID(),
        telemetrySource: 'kivoapp-bridge',
        signal: abandoned.signal,
      });
      if (!result.ok) throw await toModelCallError(result.error, result.code);
      return result;
    };
    const metered = { appId, prompt: text, maxTokens, chainId: request.chainId };
    return callModelForApp(metered, complete).finally(stopWatching);
  },
});
