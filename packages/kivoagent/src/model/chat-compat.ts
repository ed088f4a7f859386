// Adapts the Chat Completions client to the differences between compatible providers.
import type { MetadataExtractor } from '@ai-sdk/openai-compatible';
import type { JSONObject } from '@ai-sdk/provider';
import { needsCompletionTokens, needsReasoningContent } from '@kivostrell/protocol-proxy/protocols';

type RequestBody = Record<string, unknown>;

/** Applies the request rules that belong to a model, whichever host serves it. */
export function adaptRequestBody(body: RequestBody): RequestBody {
  const model = String(body.model);
  if (needsCompletionTokens(model)) {
    const { max_tokens, temperature: _temperature, ...rest } = body;
    return { ...rest, max_completion_tokens: max_tokens };
  }
  if (needsReasoningContent(model)) {
    const messages = (body.messages as RequestBody[]).map((message) =>
      message.tool_calls ? { reasoning_content: '', ...message } : message,
    );
    return { ...body, messages };
  }
  return body;
}

/**
 * Collects OpenRouter's `reasoning_details`, which must be sent back with the assistant message.
 * The client copies a message's `openaiCompatible` options into the request.
 */
export const reasoningDetailsExtractor: MetadataExtractor = {
  // The engine only makes streaming requests.
  extractMetadata: async () => undefined,
  createStreamExtractor() {
    const details: JSONObject[] = [];
    return {
      processChunk(chunk) {
        const { choices } = chunk as { choices?: { delta?: { reasoning_details?: unknown } }[] };
        const fragments = choices?.[0]?.delta?.reasoning_details;
        if (!Array.isArray(fragments)) return;
        for (const fragment of fragments) if (fragment) appendDetail(details, fragment);
      },
      buildMetadata: () =>
        details.length > 0 ? { openaiCompatible: { reasoning_details: details } } : undefined,
    };
  },
};

/** Text and summaries arrive in fragments, and a signature covers the joined text. */
function appendDetail(details: JSONObject[], fragment: JSONObject): void {
  const last = details.at(-1);
  const field = fragment.type === 'reasoning.summary' ? 'summary' : 'text';
  const continuesLast = last?.type === fragment.type && last?.index === fragment.index;
  if (!last || !continuesLast || fragment.type === 'reasoning.encrypted') {
    details.push({ ...fragment });
    return;
  }
  const text = `${last[field] ?? ''}${fragment[field] ?? ''}`;
  for (const [name, value] of Object.entries(fragment)) last[name] ||= value;
  last[field] = text;
}

const stopEvent = 'data: {"choices":[{"index":0,"delta":{},"finish_reason":"stop"}]}\n\n';

/**
 * Some servers end a complete stream with `[DONE]` but no `finish_reason`. The client hides
 * `[DONE]` and would report a truncated stream, so the missing event is inserted before it.
 */
export function withFinishReason(send: typeof fetch): typeof fetch {
  return async (url, init) => {
    const response = await send(url, init);
    let partialLine = '';
    let hasFinishReason = false;
    const complete = (lines: string) => {
      hasFinishReason ||= /"finish_reason"\s*:\s*"[^"]/.test(lines);
      return hasFinishReason ? lines : lines.replace(/(?<=^|\n)data: ?\[DONE\]/, `${stopEvent}$&`);
    };
    const completer = new TransformStream<string, string>({
      transform(chunk, controller) {
        const end = chunk.lastIndexOf('\n') + 1;
        if (end > 0) controller.enqueue(complete(partialLine + chunk.slice(0, end)));
        partialLine = end > 0 ? chunk.slice(end) : partialLine + chunk;
      },
      flush: (controller) => controller.enqueue(complete(partialLine)),
    });
    const body = response.body
      ?.pipeThrough(new TextDecoderStream())
      .pipeThrough(completer)
      .pipeThrough(new TextEncoderStream());
    return new Response(body, response);
  };
}
