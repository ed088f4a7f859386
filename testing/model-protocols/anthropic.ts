import {
  type AnswerTurn,
  argumentsOf,
  callIdOf,
  errorTypeOf,
  type ProtocolWriter,
  piecesOf,
  textOf,
  usageOf,
} from './turn.ts';

const event = (type: string, fields: object) =>
  `event: ${type}\ndata: ${JSON.stringify({ type, ...fields })}`;

function stopReason(turn: AnswerTurn) {
  if (turn.withheld) return 'refusal';
  return turn.truncated ? 'max_tokens' : turn.tools?.length ? 'tool_use' : 'end_turn';
}

function usage(turn: AnswerTurn) {
  const { input, output, cached } = usageOf(turn);
  return { input_tokens: input - cached, output_tokens: output, cache_read_input_tokens: cached };
}

export const anthropic: ProtocolWriter = {
  streamed(turn, model) {
    const events = [
      event('message_start', {
        message: {
          id: 'msg_1',
          type: 'message',
          role: 'assistant',
          content: [],
          model,
          stop_reason: null,
          stop_sequence: null,
          usage: { ...usage(turn), output_tokens: 1 },
        },
      }),
      event('ping', {}),
    ];
    let index = 0;
    const block = (content_block: object, deltas: object[]) => {
      events.push(event('content_block_start', { index, content_block }));
      for (const delta of deltas) events.push(event('content_block_delta', { index, delta }));
      events.push(event('content_block_stop', { index }));
      index += 1;
    };
    if (turn.thinking) {
      block({ type: 'thinking', thinking: '' }, [
        ...piecesOf(turn.thinking).map((thinking) => ({ type: 'thinking_delta', thinking })),
        { type: 'signature_delta', signature: 'c2lnbmVk' },
      ]);
    }
    if (turn.text?.length) {
      const deltas = piecesOf(turn.text).map((text) => ({ type: 'text_delta', text }));
      block({ type: 'text', text: '' }, deltas);
    }
    for (const [at, call] of (turn.tools ?? []).entries()) {
      const pieces = piecesOf(argumentsOf(turn, call));
      block(
        { type: 'tool_use', id: callIdOf(call, at), name: call.name, input: {} },
        pieces.map((partial_json) => ({ type: 'input_json_delta', partial_json })),
      );
    }
    if (turn.end) return events;
    events.push(
      event('message_delta', {
        delta: { stop_reason: stopReason(turn), stop_sequence: null },
        usage: { output_tokens: usageOf(turn).output },
      }),
      event('message_stop', {}),
    );
    return events;
  },

  brokenOff: (message) => event('error', { error: { type: 'overloaded_error', message } }),

  whole: (turn, model) => ({
    id: 'msg_1',
    type: 'message',
    role: 'assistant',
    model,
    content: [
      ...(turn.text?.length ? [{ type: 'text', text: textOf(turn) }] : []),
      ...(turn.tools ?? []).map((call, at) => ({
        type: 'tool_use',
        id: callIdOf(call, at),
        name: call.name,
        input: call.input,
      })),
    ],
    stop_reason: stopReason(turn),
    stop_sequence: null,
    usage: usage(turn),
  }),

  refusal: (status, message) => ({
    type: 'error',
    error: { type: errorTypeOf(status), message },
  }),
};
