// One call of the model: its stream becomes events for the reader and one message for the session.
import { randomUUID } from 'node:crypto';
import type {
  LanguageModelV4,
  LanguageModelV4CallOptions,
  LanguageModelV4Prompt,
  LanguageModelV4StreamPart,
  LanguageModelV4Usage,
  SharedV4ProviderMetadata,
} from '@ai-sdk/provider';
import type { KivoAgentEvent } from '../events.ts';
import type { Message } from '../sessions/session-log.ts';
import { brokenOff, ModelError, toModelError } from './errors.ts';

type AssistantPart = Extract<Message, { role: 'assistant' }>['content'][number];

export interface ModelToolCall {
  toolCallId: string;
  toolName: string;
  /** Undefined when the model's arguments are no JSON: then `badInput` holds them. */
  input: unknown;
  badInput?: string;
}

export interface StepTokens {
  input: number;
  output: number;
  cacheRead: number;
  cacheCreation: number;
  reasoning: number;
}

export interface ModelStep {
  content: AssistantPart[];
  text: string;
  toolCalls: ModelToolCall[];
  tokens: StepTokens;
  /** The answer hit the output limit. */
  wasTruncated: boolean;
  /** The stream broke off; `content` holds what came before. */
  error?: ModelError;
}

export async function callModel(
  model: LanguageModelV4,
  options: LanguageModelV4CallOptions,
  emit: (event: KivoAgentEvent) => void,
): Promise<ModelStep> {
  rememberCallsOf(options.prompt);
  const step = new StepBuilder(emit);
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
  readonly #parts: AssistantPart[] = [];
  readonly #open = new Map<string, { text: string; providerOptions?: SharedV4ProviderMetadata }>();
  readonly #toolCalls: ModelToolCall[] = [];
  /** The first half of a character whose second half is still to come. */
  #half = '';
  #text = '';
  #end: Extract<LanguageModelV4StreamPart, { type: 'finish' }> | undefined;
  #error: ModelError | undefined;

  constructor(emit: (event: KivoAgentEvent) => void) {
    this.#emit = emit;
  }

  take(part: LanguageModelV4StreamPart): void {
    switch (part.type) {
      case 'text-delta':
        this.#openPart('text', part.id).text += part.delta;
        this.#say(part.delta);
        break;
      case 'reasoning-delta': {
        const thought = this.#openPart('reasoning', part.id);
        thought.text += part.delta;
        if (part.providerMetadata) thought.providerOptions = part.providerMetadata;
        if (part.delta) this.#emit({ type: 'thinking', text: part.delta });
        break;
      }
      case 'text-start':
      case 'text-end':
      case 'reasoning-start':
      case 'reasoning-end': {
        // Signatures and ids, which the provider wants to see again.
        const target = this.#openPart(part.type.startsWith('text') ? 'text' : 'reasoning', part.id);
        if (part.providerMetadata) target.providerOptions = part.providerMetadata;
        break;
      }
      case 'tool-call': {
        const { toolName, providerMetadata } = part;
        const toolCallId = toOwnId(part.toolCallId);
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
        this.#error ??= brokenOff(part.error);
        break;
    }
  }

  finish(error = this.#error): ModelStep {
    if (this.#half) this.#say('', true);
    const reason = this.#end?.finishReason;
    // Providers end every answer with a reason. Without one the connection was closed early.
    const wasCut = !reason || reason.unified === 'interrupted';
    const failure =
      error ??
      (wasCut
        ? new ModelError('api_connection_error', 'The answer of the model was cut off.', {
            isTransient: true,
          })
        : undefined);
    return {
      // Providers refuse blank texts when they come back.
      content: this.#parts.filter((part) => part.type !== 'text' || part.text.trim() !== ''),
      text: this.#text,
      toolCalls: failure ? [] : this.#toolCalls,
      tokens: tokensOf(this.#end?.usage),
      wasTruncated: reason?.unified === 'length',
      ...(failure && { error: failure }),
    };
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

  #say(delta: string, isLast = false): void {
    let text = this.#half + delta;
    const last = text.charCodeAt(text.length - 1);
    this.#half = !isLast && last >= 0xd800 && last <= 0xdbff ? text.slice(-1) : '';
    if (this.#half) text = text.slice(0, -1);
    if (!text) return;
    this.#text += text;
    this.#emit({ type: 'delta', text });
  }
}

/**
 * Some servers count the calls of every answer from the same id on. Here an id names one call only:
 * people answer questions by it, and other providers refuse a talk in which it comes twice.
 */
const usedCallIds = new Set<string>();

function toOwnId(id: string): string {
  const ownId = usedCallIds.has(id) ? `call_${randomUUID()}` : id;
  usedCallIds.add(ownId);
  return ownId;
}

function rememberCallsOf(prompt: LanguageModelV4Prompt): void {
  for (const { role, content } of prompt) {
    if (role !== 'assistant') continue;
    for (const part of content) if (part.type === 'tool-call') usedCallIds.add(part.toolCallId);
  }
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
