// Adds plain-text reasoning (`reasoning_text`) to the Responses client, which only supports
// summaries and encrypted reasoning.
import type { LanguageModelV4, LanguageModelV4StreamPart } from '@ai-sdk/provider';

/** The client drops reasoning without encrypted content; this placeholder gets it through. */
const plainTextMarker = 'kivoagent:reasoning_text';

interface InputItem {
  encrypted_content?: string;
  summary?: { text: string }[];
}

/** Builds a model that streams `reasoning_text` as reasoning and sends it back in the same form. */
export function withReasoningText(
  send: typeof fetch,
  create: (send: typeof fetch) => LanguageModelV4,
): Pick<LanguageModelV4, 'doStream'> {
  const model = create((url, init) => send(url, { ...init, body: restoreText(`${init?.body}`) }));
  return {
    async doStream(options) {
      const result = await model.doStream({ ...options, includeRawChunks: true });
      return { ...result, stream: result.stream.pipeThrough(readReasoningText()) };
    },
  };
}

function readReasoningText() {
  let openId = '';
  const plainTextIds = new Set<string>();
  return new TransformStream<LanguageModelV4StreamPart, LanguageModelV4StreamPart>({
    transform(part, controller) {
      if (part.type === 'reasoning-start') openId = part.id;
      if (part.type === 'raw') {
        const event = part.rawValue as { type?: string; delta?: string } | undefined;
        if (event?.type !== 'response.reasoning_text.delta' || !event.delta) return;
        plainTextIds.add(openId);
        controller.enqueue({ type: 'reasoning-delta', id: openId, delta: event.delta });
      } else if (part.type === 'reasoning-end' && plainTextIds.has(part.id)) {
        const openai = { ...part.providerMetadata?.openai };
        openai.reasoningEncryptedContent ||= plainTextMarker;
        controller.enqueue({ ...part, providerMetadata: { openai } });
      } else {
        controller.enqueue(part);
      }
    },
  });
}

function restoreText(body: string): string {
  if (!body.includes(plainTextMarker)) return body;
  const request = JSON.parse(body) as { input: InputItem[] };
  const input = request.input.map((item) => {
    const { encrypted_content, summary = [], ...rest } = item;
    if (encrypted_content !== plainTextMarker) return item;
    const content = summary.map(({ text }) => ({ type: 'reasoning_text', text }));
    return { ...rest, summary: [], content };
  });
  return JSON.stringify({ ...request, input });
}
