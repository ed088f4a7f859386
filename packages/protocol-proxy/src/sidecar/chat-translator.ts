// Translates between Messages and Chat Completions.
import { randomUUID } from 'node:crypto';
import { needsCompletionTokens, needsReasoningContent } from '../protocols.ts';
import {
  type Answer,
  functionsOf,
  type MessagesRequest,
  parseEvent,
  type StopReason,
  sortMessage,
  systemTextOf,
  type Translator,
  textOf,
  toolChoiceOf,
} from './translation.ts';

interface Chunk {
  error?: { message?: string } | string;
  choices?: {
    finish_reason?: string | null;
    delta?: {
      content?: string | null;
      refusal?: string | null;
      reasoning_content?: string | null;
      reasoning?: string | null;
      tool_calls?:
        | { index?: number; id?: string; function?: { name?: string; arguments?: string } }[]
        | null;
    };
  }[];
  usage?: {
    prompt_tokens?: number;
    completion_tokens?: number;
    prompt_tokens_details?: { cached_tokens?: number } | null;
  } | null;
}

const stopReasons: Record<string, StopReason> = { length: 'max_tokens', content_filter: 'refusal' };

export const chatTranslator: Translator = { requestOf, readerFor };

function requestOf(request: MessagesRequest, url: URL): object {
  const { model, max_tokens, temperature, top_p, stop_sequences } = request;
  const system = systemTextOf(request);
  const functions = functionsOf(request);
  const needsReasoning = needsReasoningContent(model);
  return {
    model,
    messages: [
      ...(system ? [{ role: 'system', content: system }] : []),
      ...request.messages.flatMap((message) => chatMessagesOf(message, needsReasoning)),
    ],
    // The models that need the newer limit also reject the sampling settings.
    ...(needsCompletionTokens(model, url.hostname)
      ? { max_completion_tokens: max_tokens }
      : { max_tokens, temperature, top_p, stop: stop_sequences }),
    ...(functions.length > 0 && {
      tools: functions.map((definition) => ({ type: 'function', function: definition })),
      ...toolChoiceOf(request, (name) => ({ type: 'function', function: { name } })),
    }),
    stream: true,
    stream_options: { include_usage: true },
  };
}

function chatMessagesOf(
  message: MessagesRequest['messages'][number],
  needsReasoning: boolean,
): object[] {
  const sorted = sortMessage(message);
  const { results, parts, thinking, calls } = sorted;
  if (message.role === 'assistant') {
    const tool_calls = calls.map(({ id, ...call }) => ({ id, type: 'function', function: call }));
    // Models that reason reject a tool call that comes back without its reasoning.
    const hasReasoning = thinking !== '' || needsReasoning;
    const callFields = { tool_calls, ...(hasReasoning && { reasoning_content: thinking }) };
    return [{ role: 'assistant', content: textOf(sorted), ...(calls.length > 0 && callFields) }];
  }
  // Text-only servers reject a list of parts.
  const content = parts.every((part) => 'text' in part)
    ? textOf(sorted)
    : parts.map((part) =>
        'text' in part
          ? { type: 'text', text: part.text }
          : { type: 'image_url', image_url: { url: part.imageUrl } },
      );
  return [
    ...results.map(({ id, text }) => ({ role: 'tool', tool_call_id: id, content: text })),
    ...(parts.length > 0 ? [{ role: message.role, content }] : []),
  ];
}

function readerFor(answer: Answer) {
  const calls = new Map<number, { id: string; name: string; input: string }>();
  let hasRefused = false;
  const finish = (reason: string) => {
    answer.stopReason = hasRefused ? 'refusal' : (stopReasons[reason] ?? 'end_turn');
  };
  return (data: string) => {
    if (data === '[DONE]') {
      // Some servers end a complete answer without a finish reason.
      if (!answer.stopReason) finish('stop');
      return;
    }
    const { error, choices, usage } = parseEvent<Chunk>(data);
    if (error) throw new Error(typeof error === 'string' ? error : error.message);
    const { delta, finish_reason } = choices?.[0] ?? {};
    hasRefused ||= Boolean(delta?.refusal);
    answer.write({ type: 'thinking', text: delta?.reasoning_content || delta?.reasoning || '' });
    answer.write({ type: 'text', text: delta?.content || delta?.refusal || '' });
    for (const { index = 0, id, function: fragment } of delta?.tool_calls ?? []) {
      const { name = '', arguments: text = '' } = fragment ?? {};
      let call = calls.get(index);
      // Some servers give every call the index 0, some give no id, and some do both.
      const isNext = call && name && (id ? id !== call.id : text !== '' && isWhole(call.input));
      if (!call || isNext) {
        call = { id: id || `call_${randomUUID().slice(0, 23)}`, name, input: '' };
        calls.set(index, call);
      }
      call.input += text;
      answer.write({ type: 'tool-input', id: call.id, name: call.name, text });
    }
    if (finish_reason) finish(finish_reason);
    if (!usage) return;
    answer.usage = {
      input: usage.prompt_tokens ?? 0,
      cached: usage.prompt_tokens_details?.cached_tokens ?? 0,
      output: usage.completion_tokens ?? 0,
    };
  };
}

function isWhole(json: string): boolean {
  try {
    JSON.parse(json);
    return true;
  } catch {
    return false;
  }
}
