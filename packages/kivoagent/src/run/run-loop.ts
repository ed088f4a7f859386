// One run: the model speaks, its tools work, the model hears what came of it, until it is done.
import type { LanguageModelV4 } from '@ai-sdk/provider';
import type { OpPhase, PermissionGrant, RunEndedEvent, RunStats } from '../events.ts';
import type { EngineLimits, LLMContentBlock, ModelRoute } from '../interface.ts';
import {
  estimateCostUsd,
  getEffectiveMaxTokens,
  isKnownModel,
  seesImages,
} from '../model/catalog.ts';
import { errorEvent, ModelError, toRunError } from '../model/errors.ts';
import { callModel, type ModelStep, type ModelToolCall } from '../model/model-step.ts';
import { protocolOf } from '../model/route.ts';
import type { Message } from '../sessions/session-log.ts';
import type { ConfirmAsk, EngineTool, ToolRun } from '../tools/tool.ts';
import { systemNote, tokensOfText } from './compaction.ts';
import type { Grants } from './grants.ts';
import { describeAnswer, openCallsOf, parseActionResponse, resultMessage } from './open-calls.ts';
import { Talk, type Transcript, withoutImages, withoutOldThoughts } from './talk.ts';
import { ToolCalls } from './tool-calls.ts';

export interface RunSettings {
  run: ToolRun;
  runId: string;
  route: ModelRoute & { maxContextTokens: number };
  model: LanguageModelV4;
  instructions: string;
  tools: Map<string, EngineTool>;
  transcript: Transcript;
  limits: EngineLimits;
  /** What the engine adds to the user's word: memories, news, how the last run ended. */
  note: string;
  grants: Grants;
  confirm(toolCallId: string, toolName: string, ask: ConfirmAsk): Promise<boolean>;
  /** The model has answered, or why it did not. */
  onAnswered(error: ModelError | undefined): void;
}

type Outcome = Pick<RunEndedEvent, 'reason' | 'waitingFor'> & { error?: ModelError };

const lifeSignMs = 15_000;
/** How often an answer that is too long is taken up again. */
const mostContinued = 3;
const continueText = 'Go on exactly where you stopped.';

export const emptyStats: Omit<RunStats, 'elapsedMs' | 'toolCalls'> = {
  inputTokens: 0,
  outputTokens: 0,
  cacheReadTokens: 0,
  cacheCreationTokens: 0,
  reasoningTokens: 0,
  estimatedCostUsd: null,
  modelCalls: 0,
};

export class RunLoop {
  readonly #settings: RunSettings;
  readonly #startedAt = Date.now();
  #phase: OpPhase = 'starting';
  #text = '';
  readonly #talk: Talk;
  readonly #tools: ToolCalls;
  readonly #stats = { ...emptyStats };

  constructor(settings: RunSettings) {
    this.#settings = settings;
    const { transcript, route, run } = settings;
    this.#talk = new Talk(transcript, route.maxContextTokens, run.emit);
    this.#tools = new ToolCalls(settings, (phase) => this.#enter(phase));
  }

  /** Works to the end and answers with the run's last event, which is still to be told. */
  async run(): Promise<RunEndedEvent> {
    const { run } = this.#settings;
    const lifeSign = setInterval(() => this.#enter(this.#phase, true), lifeSignMs);
    run.signal.addEventListener('abort', () => run.emit({ type: 'run_cancel_requested' }));
    run.emit({ type: 'typing', active: true });
    this.#enter('starting', true);
    let outcome: Outcome;
    try {
      outcome = await this.#work();
    } catch (error) {
      outcome = { reason: 'error', error: toRunError(error) };
    }
    clearInterval(lifeSign);
    if (run.signal.aborted) outcome = { reason: 'aborted' };
    if (outcome.error) run.emit(errorEvent(outcome.error));
    run.emit({ type: 'typing', active: false });
    this.#enter(outcome.reason === 'aborted' ? 'aborted' : 'done');
    return this.#ending(outcome);
  }

  async #work(): Promise<Outcome> {
    const { limits, run } = this.#settings;
    const parkedAgain = await this.#takeMessage();
    if (parkedAgain) return parkedAgain;

    let continued = 0;
    for (let round = 1; round <= limits.rounds; round++) {
      if (this.#talk.isTooLong(tokensOfText(this.#settings.instructions))) await this.#compact();
      const step = await this.#think();
      if (run.signal.aborted || step.error) {
        await this.#keepBrokenOff(step);
        return { reason: 'error', ...(step.error && { error: step.error }) };
      }
      if (step.content.length > 0)
        await this.#talk.say({ role: 'assistant', content: step.content });
      if (step.toolCalls.length > 0) {
        const waitingFor = await this.#useTools(step.toolCalls);
        if (run.signal.aborted) return { reason: 'aborted' };
        if (waitingFor) return { reason: 'completed', waitingFor };
      } else if (step.wasTruncated && continued++ < mostContinued) {
        run.emit({ type: 'warning', category: 'output_tokens_recovery', message: continueText });
        await this.#talk.say({
          role: 'user',
          content: [{ type: 'text', text: systemNote(continueText) }],
        });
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

  // -------------------------------------------------------------- the user's word

  /** Joins the message to the talk, or answers with it the call that waits for it. */
  async #takeMessage(): Promise<Outcome | undefined> {
    const { message } = this.#settings.run.request;
    const open = openCallsOf(this.#talk.messages);
    const response = parseActionResponse(message);
    const answered = response && open.find((call) => call.toolCallId === response.id);

    const others = open.filter((call) => call !== answered);
    if (others.length > 0) {
      const content = 'Not finished. What the user says next comes first.';
      await this.#talk.say(resultMessage(others.map((call) => ({ call, content, isError: true }))));
    }
    if (!answered) {
      await this.#talk.say({ role: 'user', content: this.#contentOf(message) });
      return undefined;
    }
    if (!('grant' in response.answer)) {
      const content = describeAnswer(response);
      await this.#talk.say(resultMessage([{ call: answered, content }]));
      return undefined;
    }
    if (response.answer.grant === 'deny') {
      const content = 'The user did not allow this.';
      await this.#talk.say(resultMessage([{ call: answered, content, isError: true }]));
      return undefined;
    }
    this.#tools.allow(answered.toolCallId, response.answer.grant as PermissionGrant);
    const waitingFor = await this.#useTools([answered]);
    return waitingFor && { reason: 'completed', waitingFor };
  }

  #contentOf(message: string | LLMContentBlock[]) {
    const { run, route, note } = this.#settings;
    const blocks =
      typeof message === 'string' ? [{ type: 'text' as const, text: message }] : message;
    const images = blocks.filter((block) => block.type === 'image');
    const isBlind = images.length > 0 && !seesImages(route.model);
    if (isBlind) {
      const { model, provider } = route;
      const omittedCount = images.length;
      run.emit({ type: 'image_omitted', reason: 'model_text_only', model, provider, omittedCount });
    }
    const notes = [note, isBlind && 'The user sent images that you cannot see.'].filter(Boolean);
    const content: Extract<Message, { role: 'user' }>['content'] = [];
    if (notes.length > 0) content.push({ type: 'text', text: systemNote(notes.join('\n\n')) });
    for (const block of blocks) {
      if (block.type === 'text') content.push(block);
      else if (!isBlind) content.push(imagePart(block.source.mediaType, block.source.data));
    }
    return content;
  }

  // -------------------------------------------------------------- the model

  /** One answer of the model, asked for again while that can help. */
  async #think(): Promise<ModelStep> {
    const { run, limits, route } = this.#settings;
    for (let attempt = 1; ; attempt++) {
      this.#enter('thinking');
      const prompt = withoutOldThoughts(this.#talk.messages);
      const step = await this.#call(seesImages(route.model) ? prompt : withoutImages(prompt), true);
      if (step.tokens.input > 0) this.#talk.count(step.tokens.input);
      const { error } = step;
      // What the reader has seen cannot be taken back, so only a silent failure is tried again.
      const isLost = !error?.isTransient || step.text !== '' || attempt > limits.retries;
      if (isLost || run.signal.aborted) {
        if (error?.code !== 'context_length_exceeded' || attempt > 1) return step;
        const message = 'The talk was too long for the model and was shortened.';
        run.emit({ type: 'warning', category: 'context_overflow_recovery', message });
        await this.#compact();
        continue;
      }
      const waitMs =
        error.retryAfterMs ?? Math.min(1000 * 2 ** (attempt - 1), limits.longestWaitMs);
      if (waitMs > limits.longestWaitMs) return step;
      const { code, message } = error;
      const maxAttempts = limits.retries + 1;
      run.emit({ type: 'api_retry', attempt, maxAttempts, waitMs, code, error: message });
      this.#enter('retrying');
      await sleep(waitMs, run.signal);
    }
  }

  async #call(prompt: Message[], isAloud: boolean): Promise<ModelStep> {
    const { run, route, model, tools, instructions } = this.#settings;
    const offer = [...tools.values()].map(({ definition }) => {
      return { type: 'function' as const, ...definition };
    });
    const step = await callModel(
      model,
      {
        prompt: [
          { role: 'system', content: instructions, providerOptions: cached },
          ...prompt.slice(0, -1),
          ...prompt.slice(-1).map((last) => ({ ...last, providerOptions: cached })),
        ],
        ...outputLimit(route),
        ...(isAloud && { tools: offer }),
        // Nothing of a talk stays with the provider.
        providerOptions: {
          openai: { store: false },
          // Older relays refuse requests with the newest fields.
          anthropic: { toolStreaming: false },
        },
        abortSignal: run.signal,
      },
      isAloud ? this.#speaker() : () => {},
    );
    if (!run.signal.aborted) this.#settings.onAnswered(step.error);
    this.#count(step);
    return step;
  }

  /** Passes the answer on and keeps it whole. What follows a tool's work begins a paragraph. */
  #speaker(): ToolRun['emit'] {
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
    await this.#talk.compact(async (request) => {
      const step = await this.#call(
        [{ role: 'user', content: [{ type: 'text', text: request }] }],
        false,
      );
      this.#settings.run.signal.throwIfAborted();
      return step.text;
    });
  }

  /** Keeps what the reader has seen of an answer that broke off. */
  async #keepBrokenOff({ text }: ModelStep) {
    if (text) await this.#talk.say({ role: 'assistant', content: [{ type: 'text', text }] }, true);
  }

  // -------------------------------------------------------------- the tools

  /** Answers with the gate at which the run has to wait. */
  async #useTools(calls: ModelToolCall[]): Promise<RunEndedEvent['waitingFor']> {
    const { results, images, gate } = await this.#tools.use(calls);
    if (results.length > 0) await this.#talk.say(resultMessage(results));
    // Not every protocol takes images inside a result; all take them from the user.
    const visible = seesImages(this.#settings.route.model) ? images : [];
    const content = visible.map((image) => imagePart(image.mediaType, image.data));
    if (content.length > 0) await this.#talk.say({ role: 'user', content });
    if (!gate) return undefined;
    this.#enter('waiting-user');
    this.#settings.run.emit(gate);
    if (gate.type === 'permission_request') return { kind: 'permission', id: gate.permissionId };
    return gate.type === 'plan'
      ? { kind: 'plan', id: gate.planId }
      : { kind: 'input', id: gate.inputId };
  }

  // -------------------------------------------------------------- what the reader hears

  #enter(phase: OpPhase, isRepeated = false) {
    if (phase === this.#phase && !isRepeated) return;
    this.#phase = phase;
    this.#settings.run.emit({ type: 'phase', phase, elapsedMs: Date.now() - this.#startedAt });
  }

  #ending({ reason, waitingFor, error }: Outcome): RunEndedEvent {
    const { run, runId, route } = this.#settings;
    const files = run.outbox.map((file) => `<!--KIVOAGENT_FILE:${JSON.stringify(file)}-->`);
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
      finalText: [this.#text, ...files].filter(Boolean).join('\n'),
      ...(waitingFor && { waitingFor }),
      resumable: reason !== 'completed' && run.sessionId !== '',
    };
  }
}

/** A provider knows its own limit better than we know that of a model we have never heard of. */
function outputLimit(route: ModelRoute): { maxOutputTokens?: number } {
  if (!isKnownModel(route.model) && protocolOf(route) !== 'anthropic') return {};
  return { maxOutputTokens: getEffectiveMaxTokens(route.model, route.baseUrl) };
}

/** Only Anthropic's protocol wants to be told how far a prompt repeats itself. */
const cached = { anthropic: { cacheControl: { type: 'ephemeral' } } };

const imagePart = (mediaType: string, data: string) => ({
  type: 'file' as const,
  mediaType,
  data: { type: 'data' as const, data },
});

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
