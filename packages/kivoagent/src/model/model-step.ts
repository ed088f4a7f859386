// One model call: turns the response stream into events and an assistant message.
import { randomUUID } from 'node:crypto';
import type {
  LanguageModelV4CallOptions,
  LanguageModelV4Prompt,
  LanguageModelV4StreamPart,
  LanguageModelV4Usage,
  SharedV4ProviderMetadata,
} from '@ai-sdk/provider';
import type { AnswerPiece } from '@kivostrell/protocol-proxy/content-blocks';
import { readRefusal } from '@kivostrell/protocol-proxy/refusal';
import type { KivoAgentEvent } from '../events.ts';
import type { Message } from '../sessions/session-log.ts';
import { ModelError, maskKey, toModelError, toStreamError } from './errors.ts';
import type { StreamingModel } from './route.ts';

type AssistantPart = Extract<Message, { role: 'assistant' }>['content'][number];

export interface ModelToolCall {
  toolCallId: string;
  toolName: string;
  /** Undefined when the arguments are not valid JSON; `badInput` then holds the raw text. */
  input: unknown;
  badInput?: string;
}

interface StepTokens {
  input: number;
  output: number;
  cacheRead: number;
  cacheCreation: number;
  reasoning: number;
}

export interface ModelStep {
  content: AssistantPart[];
  /** Provider fields that must be sent back with the assistant message. */
  messageOptions: SharedV4ProviderMetadata;
  text: string;
  toolCalls: ModelToolCall[];
  tokens: StepTokens;
  /** The answer hit the output limit. */
  wasTruncated: boolean;
  /** Set when the call failed; `content` holds what arrived before the error. */
  error?: ModelError;
}

export async function callModel(
  model: StreamingModel,
  apiKey: string,
  options: LanguageModelV4CallOptions,
  emit: (event: KivoAgentEvent) => void,
  onPiece: (piece: AnswerPiece) => void = () => {},
): Promise<ModelStep> {
  const step = new StepBuilder(emit, onPiece, apiKey, toolCallIdsOf(options.prompt));
  try {
    const { stream } = await model.doStream(options);
    const reader = stream.getReader();
    for (let next = await reader.read(); !next.done; next = await reader.read()) {
      step.take(next.value);
    }
    return step.finish();
  } catch (error) {
    return step.finish(toModelError(error));
  }
}

class StepBuilder {
  readonly #emit: (event: KivoAgentEvent) => void;
  readonly #onPiece: (piece: AnswerPiece) => void;
  readonly #apiKey: string;
  readonly #usedCallIds: Set<string>;
  readonly #parts: AssistantPart[] = [];
  readonly #open = new Map<string, { text: string; providerOptions?: SharedV4ProviderMetadata }>();
  readonly #toolCalls: ModelToolCall[] = [];
  /** The calls whose input is streaming, by the provider's id. */
  readonly #streamingCalls = new Map<string, { id: string; name: string; hasInput: boolean }>();
  /** Held back until the low surrogate arrives, so that no delta splits a character. */
  #highSurrogate = '';
  #text = '';
  #end: Extract<LanguageModelV4StreamPart, { type: 'finish' }> | undefined;
  #error: ModelError | undefined;

  constructor(
    emit: (event: KivoAgentEvent) => void,
    onPiece: (piece: AnswerPiece) => void,
    apiKey: string,
    usedCallIds: Set<string>,
  ) {
    this.#onPiece = onPiece;
    this.#apiKey = apiKey;
    this.#usedCallIds = usedCallIds;
    this.#emit = emit;
  }

  take(part: LanguageModelV4StreamPart): void {
    switch (part.type) {
      case 'text-delta':
        this.#openPart('text', part.id).text += part.delta;
        this.#emitText(part.delta);
        break;
      case 'reasoning-delta': {
        const reasoning = this.#openPart('reasoning', part.id);
        reasoning.text += part.delta;
        if (part.providerMetadata) reasoning.providerOptions = part.providerMetadata;
        if (part.delta) this.#emit({ type: 'thinking', text: part.delta });
        this.#onPiece({ type: 'thinking', text: part.delta });
        break;
      }
      case 'text-start':
      case 'text-end':
      case 'reasoning-start':
      case 'reasoning-end': {
        // Keep signatures and item ids: they must be sent back to the provider.
        const target = this.#openPart(part.type.startsWith('text') ? 'text' : 'reasoning', part.id);
        if (part.providerMetadata) target.providerOptions = part.providerMetadata;
        break;
      }
      case 'tool-input-start':
        this.#startCall(part.id, part.toolName);
        break;
      case 'tool-input-delta':
        this.#streamInput(part.id, part.delta);
        break;
      case 'tool-call': {
        const { toolName, providerMetadata } = part;
        const { id: toolCallId, hasInput } =
          this.#streamingCalls.get(part.toolCallId) ?? this.#startCall(part.toolCallId, toolName);
        if (!hasInput) this.#streamInput(part.toolCallId, part.input);
        this.#streamingCalls.delete(part.toolCallId);
        const call = { toolCallId, toolName, ...parseInput(part.input) };
        this.#toolCalls.push(call);
        this.#parts.push({
          type: 'tool-call',
          toolCallId,
          toolName,
          input: call.input ?? {},
          ...(providerMetadata && { providerOptions: providerMetadata }),
        });
        break;
      }
      case 'finish':
        this.#end = part;
        break;
      case 'error':
        this.#error ??= toStreamError(part.error);
        break;
    }
  }

  finish(error = this.#error): ModelStep {
    if (this.#highSurrogate) this.#emitText('', true);
    const reason = this.#end?.finishReason;
    const openaiCompatible = this.#end?.providerMetadata?.openaiCompatible;
    // A stream without a finish reason was closed early.
    const wasCut = !reason || reason.unified === 'interrupted';
    const failure = error ?? (wasCut ? cutOff() : undefined) ?? this.#withheld();
    return {
      // Providers reject blank text parts in later requests.
      content: this.#parts.filter((part) => part.type !== 'text' || part.text.trim() !== ''),
      messageOptions: openaiCompatible ? { openaiCompatible } : {},
      text: this.#text,
      toolCalls: failure ? [] : this.#toolCalls,
      tokens: tokensOf(this.#end?.usage),
      wasTruncated: reason?.unified === 'length',
      ...(failure && { error: maskKey(failure, this.#apiKey) }),
    };
  }

  #withheld(): ModelError | undefined {
    if (!this.#end || this.#toolCalls.length > 0) return undefined;
    const { unified, raw = '' } = this.#end.finishReason;
    if (unified !== 'content-filter' && readRefusal(raw) !== 'content_refused') return undefined;
    // The request was accepted, so nothing in it has to be left out from then on.
    return this.#text.trim()
      ? new ModelError('answer_withheld', 'The model service withheld the end of the answer.')
      : new ModelError('content_refused', 'The model service withheld the answer.');
  }

  #startCall(providerId: string, name: string) {
    const call = { id: this.#uniqueCallId(providerId), name, hasInput: false };
    this.#streamingCalls.set(providerId, call);
    this.#streamInput(providerId, '');
    return call;
  }

  #streamInput(providerId: string, text: string): void {
    const call = this.#streamingCalls.get(providerId);
    if (!call) return;
    call.hasInput ||= text !== '';
    this.#onPiece({ type: 'tool-input', id: call.id, name: call.name, text });
  }

  /**
   * Some servers reuse the same ids in every response, but gates are answered by id and other
   * providers reject duplicates. OpenAI allows at most 40 characters.
   */
  #uniqueCallId(id: string): string {
    const unique = this.#usedCallIds.has(id) ? `call_${randomUUID().replaceAll('-', '')}` : id;
    this.#usedCallIds.add(unique);
    return unique;
  }

  #openPart(type: 'text' | 'reasoning', id: string) {
    const key = `${type} ${id}`;
    const known = this.#open.get(key);
    if (known) return known;
    const part: AssistantPart & { text: string } = { type, text: '' };
    this.#parts.push(part);
    this.#open.set(key, part);
    return part;
  }

  #emitText(delta: string, isLast = false): void {
    let text = this.#highSurrogate + delta;
    const last = text.charCodeAt(text.length - 1);
    this.#highSurrogate = !isLast && last >= 0xd800 && last <= 0xdbff ? text.slice(-1) : '';
    if (this.#highSurrogate) text = text.slice(0, -1);
    if (!text) return;
    this.#text += text;
    this.#emit({ type: 'delta', text });
    this.#onPiece({ type: 'text', text });
  }
}

const cutOff = () =>
  new ModelError('api_connection_error', 'The answer of the model was cut off.', {
    isTransient: true,
  });

function toolCallIdsOf(prompt: LanguageModelV4Prompt): Set<string> {
  const parts = prompt.flatMap(({ role, content }) => (role === 'assistant' ? content : []));
  return new Set(parts.flatMap((part) => (part.type === 'tool-call' ? part.toolCallId : [])));
}

function parseInput(text: string): Pick<ModelToolCall, 'input' | 'badInput'> {
  if (text.trim() === '') return { input: {} };
  try {
    return { input: JSON.parse(text) };
  } catch {
    return { input: undefined, badInput: text };
  }
}

const tokensOf = (usage: LanguageModelV4Usage | undefined): StepTokens => ({
  input: usage?.inputTokens.total ?? 0,
  output: usage?.outputTokens.total ?? 0,
  cacheRead: usage?.inputTokens.cacheRead ?? 0,
  cacheCreation: usage?.inputTokens.cacheWrite ?? 0,
  reasoning: usage?.outputTokens.reasoning ?? 0,
});
