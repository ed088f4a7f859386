// Translates between Messages and Responses.
import { needsCompletionTokens } from '../protocols.ts';
import {
  type Answer,
  functionsOf,
  type MessagesRequest,
  parseEvent,
  sortMessage,
  systemTextOf,
  type Translator,
  textOf,
  toolChoiceOf,
} from './translation.ts';

interface ResponseEvent {
  type: string;
  output_index?: number;
  delta?: string;
  message?: string;
  error?: { message?: string };
  item?: { type: string; call_id: string; name: string; arguments?: string };
  response?: {
    error?: { message?: string } | null;
    incomplete_details?: { reason?: string } | null;
    usage?: {
      input_tokens?: number;
      output_tokens?: number;
      input_tokens_details?: { cached_tokens?: number } | null;
    } | null;
  };
}

/** The lowest limit that this protocol accepts. */
const minOutputTokens = 16;

export const responsesTranslator: Translator = { requestOf, readerFor };

function requestOf(request: MessagesRequest, url: URL): object {
  const { model, max_tokens, temperature, top_p } = request;
  const functions = functionsOf(request);
  return {
    model,
    instructions: systemTextOf(request) || undefined,
    input: request.messages.flatMap(itemsOf),
    max_output_tokens: max_tokens && Math.max(max_tokens, minOutputTokens),
    ...(!needsCompletionTokens(model, url.hostname) && { temperature, top_p }),
    ...(functions.length > 0 && {
      // Strict mode, the default here, would make every optional property required.
      tools: functions.map((definition) => ({ type: 'function', ...definition, strict: false })),
      ...toolChoiceOf(request, (name) => ({ type: 'function', name })),
    }),
    stream: true,
    store: false,
  };
}

function itemsOf(message: MessagesRequest['messages'][number]): object[] {
  const sorted = sortMessage(message);
  const { results, parts, calls } = sorted;
  const content =
    message.role === 'assistant'
      ? [{ type: 'output_text', text: textOf(sorted) }]
      : parts.map((part) =>
          'text' in part
            ? { type: 'input_text', text: part.text }
            : { type: 'input_image', image_url: part.imageUrl },
        );
  return [
    ...results.map(({ id, text }) => ({ type: 'function_call_output', call_id: id, output: text })),
    ...(parts.length > 0 ? [{ role: message.role, content }] : []),
    ...calls.map(({ id, ...call }) => ({ type: 'function_call', call_id: id, ...call })),
  ];
}

function readerFor(answer: Answer) {
  const calls = new Map<number | undefined, { id: string; name: string; hasInput: boolean }>();
  let hasRefused = false;
  const writeInput = (index: number | undefined, text: string) => {
    const call = calls.get(index);
    if (!call) return;
    call.hasInput ||= text !== '';
    answer.write({ type: 'tool-input', id: call.id, name: call.name, text });
  };
  return (data: string) => {
    if (data === '[DONE]') return;
    const event = parseEvent<ResponseEvent>(data);
    const { output_index: index, delta: text = '', item, response } = event;
    switch (event.type) {
      case 'response.refusal.delta':
        hasRefused = true;
        return answer.write({ type: 'text', text });
      case 'response.output_text.delta':
        return answer.write({ type: 'text', text });
      case 'response.reasoning_summary_text.delta':
      case 'response.reasoning_text.delta':
        return answer.write({ type: 'thinking', text });
      case 'response.function_call_arguments.delta':
        return writeInput(index, text);
      case 'response.output_item.added':
      case 'response.output_item.done': {
        if (item?.type !== 'function_call') return;
        if (!calls.has(index))
          calls.set(index, { id: item.call_id, name: item.name, hasInput: false });
        // Some servers send the arguments only with the finished item.
        const isMissing = event.type.endsWith('done') && !calls.get(index)?.hasInput;
        return writeInput(index, isMissing ? (item.arguments ?? '') : '');
      }
      case 'response.completed':
      case 'response.incomplete':
        return finish(answer, event, hasRefused);
      case 'response.failed':
      case 'error':
        throw new Error(response?.error?.message ?? event.error?.message ?? event.message);
    }
  };
}

function finish(answer: Answer, { type, response }: ResponseEvent, hasRefused: boolean): void {
  const isRefusal = hasRefused || response?.incomplete_details?.reason === 'content_filter';
  const isCut = type === 'response.incomplete';
  answer.stopReason = isRefusal ? 'refusal' : isCut ? 'max_tokens' : 'end_turn';
  answer.usage = {
    input: response?.usage?.input_tokens ?? 0,
    cached: response?.usage?.input_tokens_details?.cached_tokens ?? 0,
    output: response?.usage?.output_tokens ?? 0,
  };
}
