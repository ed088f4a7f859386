// The agent loop: calls the model, runs its tools and sends back the results until it is done.
import type { AnswerPiece } from '@kivostrell/protocol-proxy/content-blocks';
import type { KivoAgentEvent, OpPhase, PermissionGrant, RunEndedEvent } from '../events.ts';
import type { EngineLimits, LLMContentBlock, ModelRoute } from '../interface.ts';
import { seesImages } from '../model/catalog.ts';
import { errorEvent, isLasting, ModelError, toRunError } from '../model/errors.ts';
import type { ModelStep, ModelToolCall } from '../model/model-step.ts';
import type { StreamingModel } from '../model/route.ts';
import type { Message } from '../sessions/session-log.ts';
import type { BaseCall, EngineTool } from '../tools/tool.ts';
import { systemNote, tokensOfText } from './compaction.ts';
import { Conversation, type Transcript } from './conversation.ts';
import { cached, ModelCalls } from './model-calls.ts';
import { describeAnswer, openCallsOf, parseActionResponse, resultMessage } from './open-calls.ts';
import { imagePart, screenshotPart } from './prompt-images.ts';
import { assistantMessage } from './reasoning.ts';
import { type CallStart, ToolCalls } from './tool-calls.ts';

export type UserMessage = string | LLMContentBlock[];

/** The loop knows nothing of the host: whatever its tools need reaches them through `Call`. */
export interface RunSettings<Call extends BaseCall> {
  run: { sessionId: string; signal: AbortSignal; emit(event: KivoAgentEvent): void };
  message: UserMessage;
  /** Somebody else may have written the message, or a part of it. */
  isFromOthers?: boolean;
  /** The parts that the user has pasted. */
  pastedTexts?: readonly string[] | undefined;
  earlierMessages?: 'summary' | 'none' | undefined;
  runId: string;
  route: ModelRoute & { maxContextTokens: number };
  model: StreamingModel;
  instructions: string;
  tools: Map<string, EngineTool<Call>>;
  createCall(start: CallStart): Call;
  transcript: Transcript;
  limits: EngineLimits;
  /** Added to the user's message: the time, app events and how the last run ended. */
  note?: string;
  /** Also added, as a text of its own. */
  memories?: string;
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
/** How often in a row an answer may hit the output limit without getting anywhere. */
const maxContinuations = 3;
const maxSameFailures = 9;
const continueText = 'Go on exactly where you stopped.';
const brokenOffText = `The connection broke off your answer, and no tool call in it was received. ${continueText}`;

export class RunLoop<Call extends BaseCall> {
  readonly #settings: RunSettings<Call>;
  readonly #startedAt = Date.now();
  #phase: OpPhase = 'starting';
  readonly #conversation: Conversation;
  readonly #tools: ToolCalls<Call>;
  readonly #model: ModelCalls<Call>;
  /** What ended the run, if it failed. */
  error: ModelError | undefined;

  constructor(settings: RunSettings<Call>) {
    this.#settings = settings;
    const { transcript, route, run } = settings;
    this.#conversation = new Conversation(transcript, route.maxContextTokens, run.emit);
    const enter = (phase: OpPhase) => this.#enter(phase);
    this.#model = new ModelCalls(settings, this.#conversation, enter);
    this.#tools = new ToolCalls(settings, enter);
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
    this.error = outcome.error;
    if (outcome.error) run.emit(errorEvent(outcome.error));
    run.emit({ type: 'typing', active: false });
    this.#enter(outcome.reason === 'aborted' ? 'aborted' : 'done');
    return this.#ending(outcome);
  }

  async #work(): Promise<Outcome> {
    const { limits, run, route, earlierMessages } = this.#settings;
    if (earlierMessages === 'none') await this.#conversation.replace([]);
    if (earlierMessages === 'summary' && this.#conversation.isWorthSummarizing()) {
      await this.#model.compact({ keepsLatest: false });
    }
    const parkedAgain = await this.#takeMessage();
    if (parkedAgain) return parkedAgain;

    let cutOff = 0;
    let brokenOff = 0;
    for (let round = 1; round <= limits.rounds; round++) {
      for (const message of this.#settings.takeInbox?.() ?? []) {
        await this.#conversation.add({ role: 'user', content: await this.#contentOf(message) });
      }
      if (this.#conversation.isTooLong(tokensOfText(this.#settings.instructions)))
        await this.#model.compact();
      const step = await this.#model.answer();
      if (run.signal.aborted || step.error) {
        const { error, text } = step;
        const isBrokenOff = error?.isTransient && text.trim() !== '' && !run.signal.aborted;
        // An answer that goes on is not shown as cut off.
        await this.#savePartial(step, !isBrokenOff || brokenOff >= limits.retries);
        if (isBrokenOff && (await this.#model.waitToRetry(error, ++brokenOff))) {
          await this.#conversation.add(noteMessage(brokenOffText));
          continue;
        }
        return { reason: 'error', ...(error && { error }) };
      }
      brokenOff = 0;
      if (step.content.length > 0) await this.#conversation.add(assistantMessage(step, route));
      const isGettingOn = step.toolCalls.some(({ badInput }) => badInput === undefined);
      cutOff = step.wasTruncated && !isGettingOn ? cutOff + 1 : 0;
      if (step.toolCalls.length > 0) {
        const waitingFor = await this.#useTools(step.toolCalls);
        if (run.signal.aborted) return { reason: 'aborted' };
        if (waitingFor) return { reason: 'completed', waitingFor };
      }
      if (this.#tools.sameFailures >= maxSameFailures) {
        const message = `The model has tried the same thing ${maxSameFailures + 1} times in vain. Say “continue”, or what it should do instead.`;
        return { reason: 'error', error: new ModelError('engine_error', message) };
      }
      if (cutOff > maxContinuations) {
        const message = `The answer reached the model’s limit ${cutOff} times. Say “continue” to go on.`;
        return { reason: 'error', error: new ModelError('output_limit_exceeded', message) };
      }
      if (step.toolCalls.length > 0) continue;
      if (step.wasTruncated) {
        run.emit({ type: 'warning', category: 'output_tokens_recovery', message: continueText });
        await this.#conversation.add(noteMessage(continueText));
      } else if (this.#model.text.trim() || this.#tools.count > 0) {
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
    const { message, note, memories, isFromOthers = false, pastedTexts = [] } = this.#settings;
    const origin = (isFromOthers || pastedTexts.length > 0) && {
      providerOptions: { kivoagent: { isFromOthers, pastedTexts: [...pastedTexts] } },
    };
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
        content: await this.#contentOf(message, note, memories),
        ...origin,
      });
      return undefined;
    }
    if (!('grant' in response.answer)) {
      const content = describeAnswer(response);
      await this.#conversation.add({
        ...resultMessage([{ call: answered, content }]),
        ...origin,
      });
      // The question may have stood there since yesterday.
      if (note) await this.#conversation.add(noteMessage(note));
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

  async #contentOf(message: UserMessage, note?: string, memories?: string) {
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
    const added = [notes.length > 0 && systemNote(notes.join('\n\n')), memories];
    const texts = added.flatMap((text) => (text ? { type: 'text' as const, text } : []));
    content.splice(sharedCount, 0, ...texts);
    return content;
  }

  /** Saves the text that was streamed before the answer was interrupted. */
  async #savePartial({ text }: ModelStep, isCutOff: boolean) {
    const content = [{ type: 'text' as const, text }];
    // Providers would reject a blank text in all later requests.
    if (text.trim()) await this.#conversation.add({ role: 'assistant', content }, isCutOff);
  }

  // -------------------------------------------------------------- the tools

  /** Runs the calls and returns the gate that the run must wait for, if any. */
  async #useTools(calls: ModelToolCall[]): Promise<RunEndedEvent['waitingFor']> {
    const { results, images, gate } = await this.#tools.use(calls);
    if (results.length > 0) await this.#conversation.add(resultMessage(results));
    // Not every protocol allows images in a tool result, so send them as a user message.
    const content = await Promise.all(images.map(screenshotPart));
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
        ...this.#model.stats,
        toolCalls: this.#tools.count,
        elapsedMs: Date.now() - this.#startedAt,
      },
      finalText: this.#model.text,
      ...(waitingFor && { waitingFor }),
      resumable: reason !== 'completed' && run.sessionId !== '' && !isLasting(error),
    };
  }
}

const noteMessage = (text: string): Message => ({
  role: 'user',
  content: [{ type: 'text', text: systemNote(text) }],
});
