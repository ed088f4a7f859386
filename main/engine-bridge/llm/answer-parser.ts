// Collects the answer of a model's stream. One tolerant parser serves all protocols: relays mix them.
import { isText, listOf, parseRecord, recordOf } from '../../../contracts/records.ts';

type Fields = Record<string, unknown>;

const maxShapes = 24;

export class AnswerParser {
  inputTokens = 0;
  outputTokens = 0;
  /** An error that the provider sent inside the stream. */
  error: string | undefined;
  #totalTokens = 0;
  #streamed = '';
  /** Final events repeat the answer whole, so they count only if nothing was streamed. */
  #whole = '';
  #pending = '';
  readonly #seen = new Set<'payload' | 'choice' | 'reasoning' | 'thinking' | 'finish'>();
  readonly #shapes = new Set<string>();

  get text(): string {
    return this.#streamed || this.#whole;
  }

  get tokensUsed(): number {
    return Math.max(this.#totalTokens, this.inputTokens + this.outputTokens);
  }

  /** The stream ended without saying that the answer is complete. */
  get isCut(): boolean {
    return this.#streamed !== '' && this.#whole === '' && !this.#seen.has('finish');
  }

  push(chunk: string): void {
    const frames = (this.#pending + chunk).split(/\r?\n\r?\n/);
    this.#pending = frames.pop() ?? '';
    for (const frame of frames) this.#parseFrame(frame);
  }

  end(): void {
    this.push('\n\n');
  }

  /** Why a stream that has ended gave no text. */
  explainEmptyAnswer(): string {
    if (this.#seen.has('reasoning') || this.#seen.has('thinking')) {
      return 'The model only reasoned and gave no answer; raise maxTokens';
    }
    return 'The model gave no answer';
  }

  /** For the log. */
  describeStream(): string {
    const seen = [...this.#seen].join(', ') || 'nothing';
    return `seen: ${seen}; shapes: ${[...this.#shapes].join(' | ')}`;
  }

  #parseFrame(frame: string): void {
    const dataLines = frame
      .split('\n')
      .map((line) => line.trim())
      .filter((line) => line.startsWith('data:'))
      .map((line) => line.slice('data:'.length));
    // Some providers answer with plain JSON instead of events.
    for (const text of dataLines.length > 0 ? dataLines : [frame]) {
      const payload = parseRecord(text);
      if (payload) this.#parsePayload(payload);
      else if (text.trim() === '[DONE]') this.#seen.add('finish');
    }
  }

  #parsePayload(payload: Fields): void {
    const choice = recordOf(listOf(payload.choices)[0]);
    const delta = recordOf(choice.delta ?? payload.delta);
    const [message, response] = [recordOf(payload.message), recordOf(payload.response)];
    const type = textOf(payload.type);
    this.#observe(payload, choice, delta);

    this.#streamed += textOf(delta.content);
    if (delta.type === 'text_delta') this.#streamed += textOf(delta.text);
    if (type.includes('output_text')) this.#streamed += textOf(payload.delta);

    const items = [...listOf(payload.output), ...listOf(response.output)]
      .map(recordOf)
      .filter((item) => item.type !== 'reasoning');
    const wholeTexts = [
      recordOf(choice.message).content,
      payload.output_text,
      payload.content,
      message.content,
      items.map((item) => textOf(item.text) || textOf(item.content)).join(''),
    ];
    this.#whole = wholeTexts.map(textOf).find(isText) ?? this.#whole;

    for (const { usage } of [payload, message, response]) this.#countTokens(recordOf(usage));
    const error = payload.error ?? response.error ?? (type === 'error' ? payload : undefined);
    if (error) this.error ??= textOf(recordOf(error).message ?? error) || 'The model call failed';
  }

  #countTokens(usage: Fields): void {
    const largest = (...counts: unknown[]) =>
      Math.max(...counts.filter((count) => typeof count === 'number'));
    this.inputTokens = largest(this.inputTokens, usage.input_tokens, usage.prompt_tokens);
    this.outputTokens = largest(this.outputTokens, usage.output_tokens, usage.completion_tokens);
    this.#totalTokens = largest(this.#totalTokens, usage.total_tokens);
  }

  #observe(payload: Fields, choice: Fields, delta: Fields): void {
    const { type, object } = payload;
    this.#seen.add('payload');
    if (Object.keys(choice).length > 0) this.#seen.add('choice');
    if (isText(delta.reasoning_content)) this.#seen.add('reasoning');
    if (/thinking/i.test(textOf(delta.type))) this.#seen.add('thinking');
    const endsAnswer = /^(message_delta|message_stop|response\.(completed|incomplete|done))$/;
    if (choice.finish_reason || endsAnswer.test(textOf(type))) this.#seen.add('finish');
    if (this.#shapes.size >= maxShapes) return;
    const keysOf = (fields: Fields) => Object.keys(fields).slice(0, 8).join();
    const parts = {
      type,
      object,
      keys: keysOf(payload),
      choice: keysOf(choice),
      delta: keysOf(delta),
    };
    const named = Object.entries(parts).filter(([, value]) => isText(value));
    this.#shapes.add(named.map((pair) => pair.join('=')).join(' '));
  }
}

/** A text, or the text of a list of content blocks. */
function textOf(value: unknown): string {
  if (typeof value === 'string') return value;
  const texts = listOf(value).map((block) => recordOf(block).text);
  return texts.filter(isText).join('');
}
