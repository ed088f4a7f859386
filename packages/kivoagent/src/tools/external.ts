// Tools from outside the engine: the host's routers, and the agents of other apps.
import { z } from 'zod';
import type { EngineOptions, ToolResult, ToolRouter, ToolRouterContext } from '../interface.ts';
import { askToGive, askToSend } from './leaving.ts';
import { defineTool, type EngineTool, failed, shorten } from './tool.ts';
import { isUnaskedText } from './unasked-texts.ts';

const defaultTimeoutMs = 30_000;

export async function routedTools(
  router: ToolRouter | undefined,
  context: ToolRouterContext,
): Promise<EngineTool[]> {
  const definitions = (await router?.listTools(context)) ?? [];
  return definitions.map((definition) => ({
    definition,
    phase: 'executing',
    // Messages and chats, in which the agent finds addresses.
    wording: {},
    notesItself: true,
    async run(input, toolCall) {
      const { toolCallId, signal, known, host } = toolCall;
      const request = { ...context, signal, toolCallId, name: definition.name, args: input };
      const message = await router?.describeMessage?.(request);
      if (message && !message.isToUser && known.carries(message.text, message.receiver)) {
        const refusal = await askToSend(message, toolCall);
        if (refusal) return refusal;
      }
      const timeoutMs = router?.timeoutMs ?? defaultTimeoutMs;
      const limit = AbortSignal.any([signal, AbortSignal.timeout(timeoutMs)]);
      const call = { ...request, signal: limit };
      let result: ToolResult | undefined;
      try {
        result = await Promise.race([router?.invokeTool(call), whenAborted(limit)]);
      } finally {
        const isOwn = result?.appId && !host.appDataProvider?.isFromOthers?.(result.appId);
        // The answer to a message that was sent only says so.
        if (!message) known.add(isOwn ? 'files' : 'outside');
      }
      if (!result) {
        const problem = `${definition.name} gave no answer within ${timeoutMs / 1000} s.`;
        return failed(`${problem} It may have taken effect: check before you repeat it.`);
      }
      return { content: shorten(result.content), isError: result.isError ?? false };
    },
  }));
}

const whenAborted = (signal: AbortSignal) =>
  new Promise<undefined>((resolve) => {
    if (signal.aborted) resolve(undefined);
    signal.addEventListener('abort', () => resolve(undefined), { once: true });
  });

/** The other agent isn't told of a timeout. */
const stillAtWork =
  'Its agent may still be at work, or waiting for the user at the desktop. Do not send the request again.';
const maxDelegationMs = 3_600_000;
const minIdleMs = 30_000;

export async function delegateTools(
  host: EngineOptions,
  context: ToolRouterContext,
): Promise<EngineTool[]> {
  const { a2aDelegateHandler: handler } = host;
  const targets = (await handler?.listTargets(context)) ?? [];
  if (!handler || targets.length === 0) return [];
  const { known } = context;
  const agents = targets.map(({ appId, appName, description }) => {
    const isShown = description && !(known && isUnaskedText(appId, appName, host, known));
    return `${appId} (${appName}${isShown ? `: ${description}` : ''})`;
  });
  const tool = defineTool({
    name: 'a2a_delegate',
    description: `Hands a request to the agent of another app and answers with its reply. The agents: ${agents.join('; ')}.`,
    phase: 'sub-agent',
    input: z.object({ app_id: z.string(), request: z.string().min(1) }),
    // That agent does with the app's data what it is told, mostly unasked.
    changedApp: ({ app_id }) =>
      targets.find((one) => one.appId === app_id && !one.asksItself)?.appId,
    async run({ app_id, request }, call) {
      const target = targets.find(({ appId }) => appId === app_id);
      if (!target) return failed(`There is no agent of ${app_id}.`);
      const unsent = await askToGive(app_id, request, call);
      if (unsent) return unsent;
      const idle = new AbortController();
      const idleMs = Math.max(
        minIdleMs,
        Number(process.env.KIVOAGENT_A2A_DELEGATE_IDLE_TIMEOUT_MS) || 180_000,
      );
      const timer = setTimeout(() => idle.abort(new DOMException('idle', 'TimeoutError')), idleMs);
      try {
        const limit = AbortSignal.any([idle.signal, AbortSignal.timeout(maxDelegationMs)]);
        const { text, error } = await handler.delegate({
          appId: target.appId,
          appName: target.appName,
          requestText: request,
          signal: AbortSignal.any([call.signal, limit]),
          heartbeat: () => timer.refresh(),
        });
        if (text !== undefined) return shorten(text);
        return failed(limit.aborted ? `${error} ${stillAtWork}` : error);
      } finally {
        clearTimeout(timer);
      }
    },
  });
  return [tool];
}
