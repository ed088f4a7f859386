import { openaiChat } from './openai-chat.ts';
import {
  type AnswerTurn,
  argumentsOf,
  callIdOf,
  type ProtocolWriter,
  piecesOf,
  textOf,
  usageOf,
} from './turn.ts';

/** Why the answer is incomplete. */
const causeOfEnd = (turn: AnswerTurn) =>
  turn.withheld ? 'content_filter' : turn.truncated ? 'max_output_tokens' : undefined;

function response(turn: AnswerTurn, model: string, output: object[]) {
  const { input, output: written, cached } = usageOf(turn);
  const cause = causeOfEnd(turn);
  return {
    id: 'resp_1',
    object: 'response',
    created_at: 1,
    model,
    status: cause ? 'incomplete' : 'completed',
    error: null,
    incomplete_details: cause ? { reason: cause } : null,
    output,
    usage: {
      input_tokens: input,
      input_tokens_details: { cached_tokens: cached },
      output_tokens: written,
      output_tokens_details: { reasoning_tokens: 0 },
      total_tokens: input + written,
    },
  };
}

const textItem = (turn: AnswerTurn) => ({
  id: 'msg_1',
  type: 'message',
  role: 'assistant',
  status: 'completed',
  content: [{ type: 'output_text', text: textOf(turn), annotations: [], logprobs: [] }],
});

const callItems = (turn: AnswerTurn) =>
  (turn.tools ?? []).map((call, at) => ({
    id: `fc_${at}`,
    type: 'function_call',
    status: 'completed',
    call_id: callIdOf(call, at),
    name: call.name,
    arguments: argumentsOf(turn, call),
  }));

const reasoningItem = (turn: AnswerTurn) => ({
  id: 'rs_1',
  type: 'reasoning',
  summary: [{ type: 'summary_text', text: turn.thinking }],
});

export const openaiResponses: ProtocolWriter = {
  streamed(turn, model) {
    let sequence_number = 0;
    const events: string[] = [];
    const say = (type: string, fields: object) => {
      events.push(
        `event: ${type}\ndata: ${JSON.stringify({ type, sequence_number: sequence_number++, ...fields })}`,
      );
    };
    const output: object[] = [];
    const item = (finished: object, opening: object, deltas: () => void) => {
      const output_index = output.length;
      say('response.output_item.added', { output_index, item: { ...finished, ...opening } });
      deltas();
      say('response.output_item.done', { output_index, item: finished });
      output.push(finished);
    };

    say('response.created', {
      response: { ...response(turn, model, []), status: 'in_progress', usage: null },
    });
    if (turn.thinking) {
      item(reasoningItem(turn), { summary: [] }, () => {
        const at = { item_id: 'rs_1', output_index: output.length, summary_index: 0 };
        const part = { type: 'summary_text', text: '' };
        say('response.reasoning_summary_part.added', { ...at, part });
        for (const delta of piecesOf(turn.thinking)) {
          say('response.reasoning_summary_text.delta', { ...at, delta });
        }
        say('response.reasoning_summary_part.done', {
          ...at,
          part: { ...part, text: turn.thinking },
        });
      });
    }
    if (turn.text?.length) {
      item(textItem(turn), { status: 'in_progress', content: [] }, () => {
        const at = { item_id: 'msg_1', output_index: output.length, content_index: 0 };
        for (const delta of piecesOf(turn.text)) {
          say('response.output_text.delta', { ...at, delta, logprobs: [] });
        }
        // The closing event repeats the whole text.
        say('response.output_text.done', { ...at, text: textOf(turn), logprobs: [] });
      });
    }
    for (const call of callItems(turn)) {
      item(call, { status: 'in_progress', arguments: '' }, () => {
        const at = { item_id: call.id, output_index: output.length };
        for (const delta of piecesOf(call.arguments)) {
          say('response.function_call_arguments.delta', { ...at, delta });
        }
        say('response.function_call_arguments.done', { ...at, arguments: call.arguments });
      });
    }
    if (turn.end) return events;
    say(causeOfEnd(turn) ? 'response.incomplete' : 'response.completed', {
      response: response(turn, model, output),
    });
    return events;
  },

  brokenOff: (message) =>
    `event: error\ndata: ${JSON.stringify({ type: 'error', sequence_number: 9, code: 'server_error', message, param: null })}`,

  whole: (turn, model) =>
    response(turn, model, [...(turn.text?.length ? [textItem(turn)] : []), ...callItems(turn)]),

  refusal: openaiChat.refusal,
};
