// Calls the model for a run. Retries, and gets along with what a provider refuses: images, or the
// length of the conversation or of the answer.
import { readOutputLimit } from '@kivostrell/protocol-proxy/output-limit';
import type { EngineErrorCode, KivoAgentEvent, OpPhase, RunStats } from '../events.ts';
import type { ModelRoute } from '../interface.ts';
import {
  estimateCostUsd,
  getEffectiveMaxTokens,
  isKnownModel,
  seesImages,
} from '../model/catalog.ts';
import { ModelError } from '../model/errors.ts';
import { callModel, type ModelStep } from '../model/model-step.ts';
import { protocolOf } from '../model/route.ts';
import type { Message } from '../sessions/session-log.ts';
import type { BaseCall } from '../tools/tool.ts';
import type { Conversation } from './conversation.ts';
import { countImages, withoutImages, withSmallImages } from './prompt-images.ts';
import { withoutForeignReasoning } from './reasoning.ts';
import { findSuspects, lastRequestIn, markRefused, withoutRefusedText } from './refused-text.ts';
import type { RunSettings } from './run-loop.ts';

export const emptyStats: Omit<RunStats, 'elapsedMs' | 'toolCalls'> = {
  inputTokens: 0,
  outputTokens: 0,
  cacheReadTokens: 0,
  cacheCreationTokens: 0,
  reasoningTokens: 0,
  estimatedCostUsd: null,
  modelCalls: 0,
};

/** Each time, about a fifth of the conversation stays word for word. */
const maxOverflows = 2;

export class ModelCalls<Call extends BaseCall> {
  readonly #settings: RunSettings<Call>;
  readonly #conversation: Conversation;
  readonly #enter: (phase: OpPhase) => void;
  readonly stats = { ...emptyStats };
  /** The text of all answers. */
  text = '';
  /** The next answer goes on with the last one, at any place in it. */
  #isCutOff = false;

  constructor(
    settings: RunSettings<Call>,
    conversation: Conversation,
    enter: (phase: OpPhase) => void,
  ) {
    this.#settings = settings;
    this.#conversation = conversation;
    this.#enter = enter;
  }

  /**
   * Calls the model. Retries after transient errors, and compacts after a context overflow: again if the
   * model takes far less than was assumed.
   */
  async answer(): Promise<ModelStep> {
    const { run } = this.#settings;
    const messages = [...this.#conversation.messages];
    let overflows = 0;
    for (let attempt = 1; ; attempt++) {
      this.#enter('thinking');
      const step = await this.#callWithAcceptedText();
      if (step.tokens.input > 0) this.#conversation.count(step.tokens.input);
      const { error } = step;
      if (error?.code === 'context_length_exceeded') {
        if (overflows === maxOverflows) {
          // It is something else that is too long: the instructions, or the latest message.
          await this.#conversation.replace(messages);
          return step;
        }
        overflows += 1;
        const message = 'The conversation was too long for the model and was shortened.';
        run.emit({ type: 'warning', category: 'context_overflow_recovery', message });
        await this.compact({ wereRefused: true });
        continue;
      }
      // Streamed text cannot be taken back, so the caller has the model go on from it.
      const isRepeatable = error?.isTransient && !step.text.trim() && !run.signal.aborted;
      if (!isRepeatable || !(await this.waitToRetry(error, attempt))) return step;
    }
  }

  /** False if no retry is left, or if the provider asks for too long a wait. */
  async waitToRetry(error: ModelError, attempt: number): Promise<boolean> {
    const { run, limits } = this.#settings;
    const waitMs = error.retryAfterMs ?? Math.min(1000 * 2 ** (attempt - 1), limits.maxRetryWaitMs);
    if (attempt > limits.retries || waitMs > limits.maxRetryWaitMs) return false;
    const { code, message } = error;
    const maxAttempts = limits.retries + 1;
    run.emit({ type: 'api_retry', attempt, maxAttempts, waitMs, code, error: message });
    this.#enter('retrying');
    await sleep(waitMs, run.signal);
    return !run.signal.aborted;
  }

  /** If the user's own request is refused, the run ends, and the next one goes on without it. */
  async #callWithAcceptedText(): Promise<ModelStep> {
    const refused = await this.#callWithImages();
    if (!isTextRefused(refused)) return refused;
    const { route } = this.#settings;
    const messages = [...this.#conversation.messages];
    const isKnownReason = refused.error?.code === 'content_refused';
    if (!isKnownReason && !(await this.#isAcceptedWithoutText(messages))) return refused;
    for (const suspects of findSuspects(messages)) {
      await this.#conversation.replace(markRefused(messages, suspects, route));
      const step = await this.#callWithImages();
      if (isTextRefused(step)) continue;
      if (step.error) await this.#conversation.replace(messages);
      return step;
    }
    const request = new Set([lastRequestIn(messages)]);
    await this.#conversation.replace(markRefused(messages, request, route));
    return { ...refused, error: new ModelError('content_refused', refused.error?.message ?? '') };
  }

  /** Providers word a refusal as they like, so the same request without its texts tells the reason. */
  async #isAcceptedWithoutText(messages: Message[]): Promise<boolean> {
    const { route } = this.#settings;
    const all = markRefused(messages, new Set(messages.keys()), route);
    const prompt = withoutForeignReasoning(withoutRefusedText(all, route), route);
    return !(await this.#call(prompt, 'probe')).error;
  }

  /** Images that the provider refuses would fail every later request of the conversation, too. */
  async #callWithImages(): Promise<ModelStep> {
    const { run, route } = this.#settings;
    const call = (prompt: Message[]) =>
      this.#call(withoutForeignReasoning(withoutRefusedText(prompt, route), route), 'answer');
    if (!seesImages(route.model)) return call(withoutImages(this.#conversation.messages));
    const messages = await this.#conversation.prompt();
    const step = await call(messages);
    const omittedCount = countImages(messages);
    if (omittedCount === 0 || !isRefusal(step)) return step;
    const smaller = await withSmallImages(messages);
    const second = await call(smaller);
    if (!isRefusal(second)) {
      if (!second.error) await this.#conversation.replace(smaller);
      return second;
    }
    const third = await call(withoutImages(messages));
    // Without its images it fails as well, so something else is wrong.
    if (isRefusal(third)) return step;
    if (!third.error) {
      await this.#conversation.replace(withoutImages(messages));
      const { model, provider } = route;
      run.emit({ type: 'image_omitted', reason: 'refused', model, provider, omittedCount });
    }
    return third;
  }

  async #call(
    prompt: Message[],
    purpose: 'answer' | 'summary' | 'probe',
    maxOutputTokens = outputLimitOf(this.#settings.route),
  ): Promise<ModelStep> {
    const { run, route, model, tools, instructions } = this.#settings;
    const offer = [...tools.values()].map(({ definition }) => {
      return { type: 'function' as const, ...definition };
    });
    const step = await callModel(
      model,
      route.apiKey,
      {
        prompt: [
          { role: 'system', content: instructions, providerOptions: cached },
          ...prompt.slice(0, -1),
          ...prompt.slice(-1).map((last) => ({ ...last, providerOptions: cached })),
        ],
        ...(maxOutputTokens && { maxOutputTokens }),
        ...(purpose !== 'summary' && { tools: offer }),
        // Do not let the provider store the conversation.
        providerOptions: {
          openai: { store: false },
          // Older relays refuse requests with the newest fields.
          anthropic: { toolStreaming: false },
        },
        abortSignal: run.signal,
      },
      purpose === 'answer' ? this.#textEmitter() : () => {},
      purpose === 'answer' ? this.#settings.onPiece : undefined,
    );
    if (!run.signal.aborted) this.#settings.onAnswered?.(step.error);
    const hasCalls = step.toolCalls.length > 0;
    if (purpose === 'answer' && (hasCalls || step.text.trim())) {
      this.#isCutOff = !hasCalls && (step.wasTruncated || step.error !== undefined);
    }
    this.#count(step);
    const { message = '', code } = step.error ?? {};
    // A rate limit is given in tokens too, but says nothing about a single answer.
    if (!maxOutputTokens || code === 'rate_limit_error') return step;
    const named = readOutputLimit(message, maxOutputTokens);
    if (!named) return step;
    // What is left of the context differs from request to request.
    if (!/context/i.test(message)) namedLimits.set(limitKeyOf(route), named);
    return this.#call(prompt, purpose, named);
  }

  /** Emits and accumulates the answer text. */
  #textEmitter(): (event: KivoAgentEvent) => void {
    const { emit } = this.#settings.run;
    let hasBegun = false;
    return (event) => {
      if (event.type !== 'delta') return emit(event);
      this.#conversation.stream(event.text);
      const gap = hasBegun ? '' : gapBetween(this.text, event.text, this.#isCutOff);
      const text = gap + event.text;
      hasBegun = true;
      this.text += text;
      emit({ type: 'delta', text });
    };
  }

  #count({ tokens }: ModelStep) {
    const { run, route } = this.#settings;
    const { stats } = this;
    stats.modelCalls += 1;
    stats.inputTokens += tokens.input;
    stats.outputTokens += tokens.output;
    stats.cacheReadTokens += tokens.cacheRead;
    stats.cacheCreationTokens += tokens.cacheCreation;
    stats.reasoningTokens += tokens.reasoning;
    const cost = estimateCostUsd(route.model, tokens);
    if (cost !== null) stats.estimatedCostUsd = (stats.estimatedCostUsd ?? 0) + cost;
    if (tokens.input === 0) return;
    const { inputTokens, outputTokens, estimatedCostUsd } = stats;
    const contextTokens = tokens.input + tokens.output;
    run.emit({
      type: 'usage_update',
      inputTokens,
      outputTokens,
      totalTokens: inputTokens + outputTokens,
      estimatedCostUsd,
      contextPct: Math.min(100, Math.round((contextTokens / route.maxContextTokens) * 100)),
    });
  }

  async compact(options: { keepsLatest?: boolean; wereRefused?: boolean } = {}) {
    this.#enter('compacting');
    await this.#conversation.compact(options, async (request) => {
      const step = await this.#call(
        [{ role: 'user', content: [{ type: 'text', text: request }] }],
        'summary',
      );
      this.#settings.run.signal.throwIfAborted();
      return step.text;
    });
  }
}

/**
 * Text from a later model call starts a new paragraph, unless it clearly goes on with a sentence that was
 * cut off. Models often leave out the space with which the rest should begin.
 */
function gapBetween(before: string, after: string, isCutOff: boolean): string {
  if (!/\S$/.test(before)) return '';
  if (isCutOff) {
    if (/^[\s,;.?\p{Pe}\p{Pf}]/u.test(after)) return '';
    if (withoutSpaces.test(before.slice(-1)) && withoutSpaces.test(after.charAt(0))) return '';
    if (/^\p{Ll}/u.test(after)) return ' ';
  }
  return '\n\n';
}

/** Characters of languages that write no spaces between words. */
const withoutSpaces = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}]/u;

/** The output limits that providers have named when they refused a request, by route. */
const namedLimits = new Map<string, number>();
const limitKeyOf = ({ baseUrl, model }: ModelRoute) => JSON.stringify([baseUrl, model]);

/** For an unknown model use the provider's default limit, unless the protocol requires one. */
function outputLimitOf(route: ModelRoute): number | undefined {
  if (!isKnownModel(route.model) && protocolOf(route) !== 'anthropic') return undefined;
  return namedLimits.get(limitKeyOf(route)) ?? getEffectiveMaxTokens(route.model, route.baseUrl);
}

/** Only Anthropic's protocol needs explicit prompt cache breakpoints. */
export const cached = { anthropic: { cacheControl: { type: 'ephemeral' } } };

/** The codes with which providers may refuse an image. */
const imageRefusals: ReadonlySet<EngineErrorCode | undefined> = new Set([
  'invalid_request_error',
  'content_refused',
  'model_not_found',
  'permission_error',
]);
const isRefusal = ({ error }: ModelStep) => imageRefusals.has(error?.code);

const isTextRefused = ({ error, text }: ModelStep) =>
  (error?.code === 'content_refused' || error?.code === 'invalid_request_error') &&
  text.trim() === '';

const sleep = (ms: number, signal: AbortSignal) =>
  new Promise<void>((resolve) => {
    const timer = setTimeout(resolve, ms);
    signal.addEventListener(
      'abort',
      () => {
        clearTimeout(timer);
        resolve();
      },
      { once: true },
    );
  });
