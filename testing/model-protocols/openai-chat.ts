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

function finishReason(turn: AnswerTurn) {
  if (turn.withheld) return 'content_filter';
  return turn.truncated ? 'length' : turn.tools?.length ? 'tool_calls' : 'stop';
}

function usage(turn: AnswerTurn) {
  const { input, output, cached } = usageOf(turn);
  return {
    prompt_tokens: input,
    completion_tokens: output,
    total_tokens: input + output,
    prompt_tokens_details: { cached_tokens: cached },
  };
}

const refusal = (status: number, message: string) => ({
  error: { message, type: errorTypeOf(status), param: null, code: null },
});

export const openaiChat: ProtocolWriter = {
  streamed(turn, model) {
    const chunk = (choices: object[], more: object = {}) =>
      `data: ${JSON.stringify({
        id: 'chatcmpl-1',
        object: 'chat.completion.chunk',
        created: 1,
        model,
        choices,
        ...more,
      })}`;
    const delta = (fields: object, finish_reason: string | null = null) =>
      chunk([{ index: 0, delta: fields, finish_reason }]);

    const events = [delta({ role: 'assistant', content: '' })];
    for (const reasoning_content of piecesOf(turn.thinking)) {
      events.push(delta({ reasoning_content }));
    }
    for (const content of piecesOf(turn.text)) events.push(delta({ content }));
    for (const [index, call] of (turn.tools ?? []).entries()) {
      const id = callIdOf(call, index);
      const start = { index, id, type: 'function', function: { name: call.name, arguments: '' } };
      events.push(delta({ tool_calls: [start] }));
      for (const piece of piecesOf(argumentsOf(turn, call))) {
        events.push(delta({ tool_calls: [{ index, function: { arguments: piece } }] }));
      }
    }
    if (turn.end) return events;
    events.push(delta({}, finishReason(turn)), chunk([], { usage: usage(turn) }), 'data: [DONE]');
    return events;
  },

  brokenOff: (message) => `data: ${JSON.stringify(refusal(500, message))}`,

  whole: (turn, model) => ({
    id: 'chatcmpl-1',
    object: 'chat.completion',
    created: 1,
    model,
    choices: [
      {
        index: 0,
        message: {
          role: 'assistant',
          content: textOf(turn) || null,
          ...(turn.tools?.length && {
            tool_calls: turn.tools.map((call, at) => ({
              id: callIdOf(call, at),
              type: 'function',
              function: { name: call.name, arguments: JSON.stringify(call.input) },
            })),
          }),
        },
        finish_reason: finishReason(turn),
      },
    ],
    usage: usage(turn),
  }),

  refusal,
};
