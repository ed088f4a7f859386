// The agent loop: calls the model, runs its tools and sends back the results until it is done.
import type { AnswerPiece } from '@kivostrell/protocol-proxy/content-blocks';
import { readOutputLimit } from '@kivostrell/protocol-proxy/output-limit';
import type {
  KivoAgentEvent,
  OpPhase,
  PermissionGrant,
  RunEndedEvent,
  RunStats,
} from '../events.ts';
import type { EngineLimits, LLMContentBlock, ModelRoute } from '../interface.ts';
import {
  estimateCostUsd,
  getEffectiveMaxTokens,
  isKnownModel,
  seesImages,
} from '../model/catalog.ts';
import { errorEvent, ModelError, toRunError } from '../model/errors.ts';
import { callModel, type ModelStep, type ModelToolCall } from '../model/model-step.ts';
import { protocolOf, type StreamingModel } from '../model/route.ts';
import type { Message } from '../sessions/session-log.ts';
import type { BaseCall, EngineTool } from '../tools/tool.ts';
import { systemNote, tokensOfText } from './compaction.ts';
import { Conversation, type Transcript } from './conversation.ts';
import { describeAnswer, openCallsOf, parseActionResponse, resultMessage } from './open-calls.ts';
import { countImages, imagePart, withoutImages, withSmallImages } from './prompt-images.ts';
import { assistantMessage, withoutForeignReasoning } from './reasoning.ts';
import { type CallStart, ToolCalls } from './tool-calls.ts';

export type UserMessage = string | LLMContentBlock[];

/** The loop knows nothing of the host: whatever its tools need reaches them through `Call`. */
export interface RunSettings<Call extends BaseCall> {
  run: { sessionId: string; signal: AbortSignal; emit(event: KivoAgentEvent): void };
  message: UserMessage;
  runId: string;
  route: ModelRoute & { maxContextTokens: number };
  model: StreamingModel;
  instructions: string;
  tools: Map<string, EngineTool<Call>>;
  createCall(start: CallStart): Call;
  transcript: Transcript;
  limits: EngineLimits;
  /** Added to the user's message: memories, app events and how the last run ended. */
  note?: string;
  /** Takes the messages that arrived during the run. Read before each model call. */
  takeInbox?(): UserMessage[];
  /** Follows each answer as it streams, tool input included. */
  onPiece?(piece: AnswerPiece): void;
  /** Called after every model call, with its error if it failed. */
  onAnswered?(error: ModelError | undefined): void;
}

export const defaultLimits: EngineLimits = {
  answerStartMs: 300_000,
  silenceMs: 90_000,
  retries: 4,
  maxRetryWaitMs: 60_000,
  rounds: 200,
};

type Outcome = Pick<RunEndedEvent, 'reason' | 'waitingFor'> & { error?: ModelError };

const heartbeatMs = 15_000;
/** How often an answer that hit the output limit is continued. */
const maxContinuations = 3;
const continueText = 'Go on exactly where you stopped.';
const brokenOffText = `The connection broke off your answer, and no tool call in it was received. ${continueText}`;

export const emptyStats: Omit<RunStats, 'elapsedMs' | 'toolCalls'> = {
  inputTokens: 0,
  outputTokens: 0,
  cacheReadTokens: 0,
  cacheCreationTokens: 0,
  reasoningTokens: 0,
  estimatedCostUsd: null,
  modelCalls: 0,
};

export class RunLoop<Call extends BaseCall> {
  readonly #settings: RunSettings<Call>;
  readonly #startedAt = Date.now();
  #phase: OpPhase = 'starting';
  #text = '';
  readonly #conversation: Conversation;
  readonly #tools: ToolCalls<Call>;
  readonly #stats = { ...emptyStats };

  constructor(settings: RunSettings<Call>) {
    this.#settings = settings;
    const { transcript, route, run } = settings;
    this.#conversation = new Conversation(transcript, route.maxContextTokens, run.emit);
    this.#tools = new ToolCalls(settings, (phase) => this.#enter(phase));
  }

  /** Runs to completion and returns the `run_ended` event, which the caller emits. */
  async run(): Promise<RunEndedEvent> {
    const { run } = this.#settings;
    const heartbeat = setInterval(() => this.#enter(this.#phase, true), heartbeatMs);
    run.signal.addEventListener('abort', () => run.emit({ type: 'run_cancel_requested' }));
    run.emit({ type: 'typing', active: true });
    this.#enter('starting', true);
    let outcome: Outcome;
    try {
      outcome = await this.#work();
    } catch (error) {
      outcome = { reason: 'error', error: toRunError(error) };
    }
    clearInterval(heartbeat);
    if (run.signal.aborted) outcome = { reason: 'aborted' };
    if (outcome.error) run.emit(errorEvent(outcome.error));
    run.emit({ type: 'typing', active: false });
    this.#enter(outcome.reason === 'aborted' ? 'aborted' : 'done');
    return this.#ending(outcome);
  }

  async #work(): Promise<Outcome> {
    const { limits, run, route } = this.#settings;
    const parkedAgain = await this.#takeMessage();
    if (parkedAgain) return parkedAgain;

    let continued = 0;
    let brokenOff = 0;
    for (let round = 1; round <= limits.rounds; round++) {
      for (const message of this.#settings.takeInbox?.() ?? []) {
        await this.#conversation.add({ role: 'user', content: await this.#contentOf(message) });
      }
      if (this.#conversation.isTooLong(tokensOfText(this.#settings.instructions)))
        await this.#compact();
      const step = await this.#callWithRetries();
      if (run.signal.aborted || step.error) {
        await this.#savePartial(step);
        const { error, text } = step;
        const isBrokenOff = error?.isTransient && text !== '' && !run.signal.aborted;
        if (isBrokenOff && (await this.#waitToRetry(error, ++brokenOff))) {
          await this.#conversation.add(noteMessage(brokenOffText));
          continue;
        }
        return { reason: 'error', ...(error && { error }) };
      }
      brokenOff = 0;
      if (step.content.length > 0) await this.#conversation.add(assistantMessage(step, route));
      if (step.toolCalls.length > 0) {
        const waitingFor = await this.#useTools(step.toolCalls);
        if (run.signal.aborted) return { reason: 'aborted' };
        if (waitingFor) return { reason: 'completed', waitingFor };
      } else if (step.wasTruncated && continued++ < maxContinuations) {
        run.emit({ type: 'warning', category: 'output_tokens_recovery', message: continueText });
        await this.#conversation.add(noteMessage(continueText));
      } else if (this.#text || this.#tools.count > 0) {
        return { reason: 'completed' };
      } else {
        const error = new ModelError('upstream_error', 'The model gave an empty answer.');
        return { reason: 'error', error };
      }
    }
    const message = `The work took more than ${limits.rounds} rounds. Say “continue” to go on.`;
    return { reason: 'max_rounds', error: new ModelError('engine_error', message) };
  }

  // -------------------------------------------------------------- the user's message

  /** Adds the message to the conversation, or uses it as the result of the pending tool call. */
  async #takeMessage(): Promise<Outcome | undefined> {
    const { message, note } = this.#settings;
    const open = openCallsOf(this.#conversation.messages);
    const response = parseActionResponse(message);
    const answered = response && open.find((call) => call.toolCallId === response.id);

    const others = open.filter((call) => call !== answered);
    if (others.length > 0) {
      const content = 'Not finished. What the user says next comes first.';
      await this.#conversation.add(
        resultMessage(others.map((call) => ({ call, content, isError: true }))),
      );
    }
    if (!answered) {
      await this.#conversation.add({
        role: 'user',
        content: await this.#contentOf(message, note),
      });
      return undefined;
    }
    if (!('grant' in response.answer)) {
      const content = describeAnswer(response);
      await this.#conversation.add(resultMessage([{ call: answered, content }]));
      return undefined;
    }
    if (response.answer.grant === 'deny') {
      const content = 'The user did not allow this.';
      await this.#conversation.add(resultMessage([{ call: answered, content, isError: true }]));
      return undefined;
    }
    this.#tools.allow(answered.toolCallId, response.answer.grant as PermissionGrant);
    const waitingFor = await this.#useTools([answered]);
    return waitingFor && { reason: 'completed', waitingFor };
  }

  async #contentOf(message: UserMessage, note?: string) {
    const { run, route } = this.#settings;
    const blocks =
      typeof message === 'string' ? [{ type: 'text' as const, text: message }] : message;
    const images = blocks.filter((block) => block.type === 'image');
    const omitsImages = images.length > 0 && !seesImages(route.model);
    if (omitsImages) {
      const { model, provider } = route;
      const omittedCount = images.length;
      run.emit({ type: 'image_omitted', reason: 'model_text_only', model, provider, omittedCount });
    }
    const notes = [note, omitsImages && 'The user sent images that you cannot see.'].filter(
      Boolean,
    );
    const content: Extract<Message, { role: 'user' }>['content'] = [];
    let sharedCount = 0;
    for (const block of blocks) {
      if (block.type !== 'text') {
        if (!omitsImages) content.push(await imagePart(block.source));
      } else {
        const { text, isShared } = block;
        content.push({ type: 'text', text, ...(isShared && { providerOptions: cached }) });
        if (isShared) sharedCount = content.length;
      }
    }
    // Notes differ in each conversation, so they follow what many have in common.
    if (notes.length > 0) {
      const text = systemNote(notes.join('\n\n'));
      content.splice(sharedCount, 0, { type: 'text', text });
    }
    return content;
  }

  // -------------------------------------------------------------- the model

  /**
   * Calls the model. Retries after transient errors, and compacts once after a context overflow.
   */
  async #callWithRetries(): Promise<ModelStep> {
    const { run } = this.#settings;
    for (let attempt = 1; ; attempt++) {
      this.#enter('thinking');
      const step = await this.#callWithImages();
      if (step.tokens.input > 0) this.#conversation.count(step.tokens.input);
      const { error } = step;
      if (error?.code === 'context_length_exceeded' && attempt === 1) {
        const message = 'The conversation was too long for the model and was shortened.';
        run.emit({ type: 'warning', category: 'context_overflow_recovery', message });
        await this.#compact();
        continue;
      }
      // Streamed text cannot be taken back, so the caller has the model go on from it.
      const isRepeatable = error?.isTransient && step.text === '' && !run.signal.aborted;
      if (!isRepeatable || !(await this.#waitToRetry(error, attempt))) return step;
    }
  }

  /** False if no retry is left, or if the provider asks for too long a wait. */
  async #waitToRetry(error: ModelError, attempt: number): Promise<boolean> {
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

  /** Images that the provider refuses would fail every later request of the conversation, too. */
  async #callWithImages(): Promise<ModelStep> {
    const { run, route } = this.#settings;
    const { messages } = this.#conversation;
    const call = (prompt: Message[]) => this.#call(withoutForeignReasoning(prompt, route), true);
    if (!seesImages(route.model)) return call(withoutImages(messages));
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
    isVisible: boolean,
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
        ...(isVisible && { tools: offer }),
        // Do not let the provider store the conversation.
        providerOptions: {
          openai: { store: false },
          // Older relays refuse requests with the newest fields.
          anthropic: { toolStreaming: false },
        },
        abortSignal: run.signal,
      },
      isVisible ? this.#textEmitter() : () => {},
      isVisible ? this.#settings.onPiece : undefined,
    );
    if (!run.signal.aborted) this.#settings.onAnswered?.(step.error);
    this.#count(step);
    const { message = '', code } = step.error ?? {};
    // A rate limit is given in tokens too, but says nothing about a single answer.
    if (!maxOutputTokens || code === 'rate_limit_error') return step;
    const named = readOutputLimit(message, maxOutputTokens);
    if (!named) return step;
    // What is left of the context differs from request to request.
    if (!/context/i.test(message)) namedLimits.set(limitKeyOf(route), named);
    return this.#call(prompt, isVisible, named);
  }

  /** Emits and accumulates the answer text. Text from a later model call starts a new paragraph. */
  #textEmitter(): (event: KivoAgentEvent) => void {
    const { emit } = this.#settings.run;
    let gap = /\S$/.test(this.#text) ? '\n\n' : '';
    return (event) => {
      if (event.type !== 'delta') return emit(event);
      const text = gap + event.text;
      gap = '';
      this.#text += text;
      emit({ type: 'delta', text });
    };
  }

  #count({ tokens }: ModelStep) {
    const { run, route } = this.#settings;
    const stats = this.#stats;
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

  async #compact() {
    this.#enter('compacting');
    await this.#conversation.compact(async (request) => {
      const step = await this.#call(
        [{ role: 'user', content: [{ type: 'text', text: request }] }],
        false,
      );
      this.#settings.run.signal.throwIfAborted();
      return step.text;
    });
  }

  /** Saves the text that was streamed before the answer was interrupted. */
  async #savePartial({ text }: ModelStep) {
    if (text)
      await this.#conversation.add({ role: 'assistant', content: [{ type: 'text', text }] }, true);
  }

  // -------------------------------------------------------------- the tools

  /** Runs the calls and returns the gate that the run must wait for, if any. */
  async #useTools(calls: ModelToolCall[]): Promise<RunEndedEvent['waitingFor']> {
    const { results, images, gate } = await this.#tools.use(calls);
    if (results.length > 0) await this.#conversation.add(resultMessage(results));
    // Not every protocol allows images in a tool result, so send them as a user message.
    const visible = seesImages(this.#settings.route.model) ? images : [];
    const content = await Promise.all(visible.map(imagePart));
    if (content.length > 0) await this.#conversation.add({ role: 'user', content });
    if (!gate) return undefined;
    this.#enter('waiting-user');
    this.#settings.run.emit(gate);
    if (gate.type === 'permission_request') return { kind: 'permission', id: gate.permissionId };
    return gate.type === 'plan'
      ? { kind: 'plan', id: gate.planId }
      : { kind: 'input', id: gate.inputId };
  }

  // -------------------------------------------------------------- events

  #enter(phase: OpPhase, isRepeated = false) {
    if (phase === this.#phase && !isRepeated) return;
    this.#phase = phase;
    this.#settings.run.emit({ type: 'phase', phase, elapsedMs: Date.now() - this.#startedAt });
  }

  #ending({ reason, waitingFor, error }: Outcome): RunEndedEvent {
    const { run, runId, route } = this.#settings;
    return {
      type: 'run_ended',
      reason: error?.code === 'upstream_timeout' ? 'timeout' : reason,
      runId,
      sessionId: run.sessionId,
      provider: route.provider,
      model: route.model,
      stats: {
        ...this.#stats,
        toolCalls: this.#tools.count,
        elapsedMs: Date.now() - this.#startedAt,
      },
      finalText: this.#text,
      ...(waitingFor && { waitingFor }),
      resumable: reason !== 'completed' && run.sessionId !== '',
    };
  }
}

/** The output limits that providers have named when they refused a request, by route. */
const namedLimits = new Map<string, number>();
const limitKeyOf = ({ baseUrl, model }: ModelRoute) => JSON.stringify([baseUrl, model]);

/** For an unknown model use the provider's default limit, unless the protocol requires one. */
function outputLimitOf(route: ModelRoute): number | undefined {
  if (!isKnownModel(route.model) && protocolOf(route) !== 'anthropic') return undefined;
  return namedLimits.get(limitKeyOf(route)) ?? getEffectiveMaxTokens(route.model, route.baseUrl);
}

/** Only Anthropic's protocol needs explicit prompt cache breakpoints. */
const cached = { anthropic: { cacheControl: { type: 'ephemeral' } } };

const noteMessage = (text: string): Message => ({
  role: 'user',
  content: [{ type: 'text', text: systemNote(text) }],
});

const isRefusal = ({ error }: ModelStep) => error?.code === 'invalid_request_error';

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
