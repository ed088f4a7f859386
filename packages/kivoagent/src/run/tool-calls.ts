// Runs the model's tool calls sequentially.
import { messageOf } from '@kivostrell/node-kit/message-of';
import type { OpPhase, PermissionGrant } from '../events.ts';
import { seesImages } from '../model/catalog.ts';
import type { ModelToolCall } from '../model/model-step.ts';
import {
  type BaseCall,
  type EngineTool,
  failed,
  type Parked,
  type ToolOutput,
} from '../tools/tool.ts';
import type { RunSettings } from './run-loop.ts';

const unseenNote =
  '(No image reaches you: the model that the user has chosen only reads text. Say so instead of guessing.)';

/** Tools in these phases change nothing. */
const readingPhases: readonly OpPhase[] = ['reading', 'verifying'];

interface ToolRound {
  results: { call: ModelToolCall; content: string; isError: boolean }[];
  images: NonNullable<ToolOutput['images']>;
  /** The first call that waits for the user. */
  gate?: Parked['gate'];
}

/** A call that is about to run. */
export interface CallStart {
  toolCallId: string;
  name: string;
  /** The permission that the user has just granted to this call. */
  grant: PermissionGrant | undefined;
  enter(phase: OpPhase): void;
}

export class ToolCalls<Call extends BaseCall> {
  readonly #settings: RunSettings<Call>;
  readonly #enter: (phase: OpPhase) => void;
  /** The permission that the user has just granted to one call. */
  #allowed: { toolCallId: string; grant: PermissionGrant } | undefined;
  #lastFailure = '';
  /** How often in a row the model has made the same calls and got the same errors. */
  sameFailures = 0;
  count = 0;

  constructor(settings: RunSettings<Call>, enter: (phase: OpPhase) => void) {
    this.#settings = settings;
    this.#enter = enter;
  }

  allow(toolCallId: string, grant: PermissionGrant): void {
    this.#allowed = { toolCallId, grant };
  }

  async use(calls: ModelToolCall[]): Promise<ToolRound> {
    const round: ToolRound = { results: [], images: [] };
    for (const call of calls) {
      if (this.#settings.run.signal.aborted) break;
      const reply = await this.#use(call);
      if (!('gate' in reply)) {
        const { images = [], isError = false } = reply;
        const isUnseen = images.length > 0 && !seesImages(this.#settings.route.model);
        const content = isUnseen ? `${reply.content}\n${unseenNote}` : reply.content;
        round.results.push({ call, content, isError });
        if (!isUnseen) round.images.push(...images);
      } else if (round.gate) {
        const content = 'One question at a time: ask again after the answer.';
        round.results.push({ call, content, isError: true });
      } else {
        round.gate = reply.gate;
      }
    }
    this.#noteFailure(round);
    return round;
  }

  #noteFailure({ results }: ToolRound) {
    const failure = results.every(({ isError }) => isError)
      ? JSON.stringify(results.map(({ call, content }) => [call.toolName, call.input, content]))
      : '';
    this.sameFailures = failure && failure === this.#lastFailure ? this.sameFailures + 1 : 0;
    this.#lastFailure = failure;
  }

  async #use({ toolCallId, toolName: name, input, badInput }: ModelToolCall) {
    const { run, tools } = this.#settings;
    const tool = tools.get(name);
    const startedAt = Date.now();
    this.count += 1;
    if (tool) this.#enter(tool.phase);
    run.emit({ type: 'tool_start', toolCallId, name, input: input ?? {} });

    let reply: ToolOutput | Parked;
    if (!tool) {
      reply = failed(`There is no tool ${name}.`);
    } else if (badInput !== undefined) {
      reply = failed(
        'Nothing was done: the arguments were cut off or are no JSON. Write a long file in parts, the first as usual and the others with `append`.',
      );
    } else {
      const grant = this.#allowed?.toolCallId === toolCallId ? this.#allowed.grant : undefined;
      const call = this.#settings.createCall({ toolCallId, name, grant, enter: this.#enter });
      reply = await settle(tool, input, call);
    }
    if ('gate' in reply) return reply;
    run.emit({
      type: 'tool_end',
      toolCallId,
      name,
      ...(tool && readingPhases.includes(tool.phase) && { onlyReads: true }),
      isError: reply.isError ?? false,
      summary: reply.content.slice(0, 500),
      durationMs: Date.now() - startedAt,
    });
    return reply;
  }
}

/** Runs a tool, turning an exception or an abort into an error result. */
async function settle<Call extends BaseCall>(tool: EngineTool<Call>, input: unknown, call: Call) {
  const { signal } = call;
  const work = tool.run(input, call).then(
    (reply) => (typeof reply === 'string' ? { content: reply } : reply),
    (error: unknown) => failed(messageOf(error)),
  );
  // After an abort, wait for file writes: they must not land after the run has ended.
  if (tool.phase === 'writing' || tool.phase === 'editing') return work;
  if (tool.phase !== 'executing') return Promise.race([work, whenStopped(signal)]);
  // A program ends with the run. What it has printed tells how far it came.
  const reply = await Promise.race([work, whenStopped(signal, programGraceMs)]);
  if (!signal.aborted || 'gate' in reply || reply.content === stoppedText) return reply;
  return failed(`${stoppedText} Until then:\n${reply.content}`);
}

export const stoppedText = 'The run was stopped.';
const programGraceMs = 1_000;

const whenStopped = (signal: AbortSignal, graceMs = 0) =>
  new Promise<ToolOutput>((resolve) => {
    const stop = () => setTimeout(() => resolve(failed(stoppedText)), graceMs);
    if (signal.aborted) stop();
    signal.addEventListener('abort', stop, { once: true });
  });
