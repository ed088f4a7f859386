// Hands prompts to the coding agent, one at a time and under the watchdog.
import type { AgentMessage, UserInput } from '@kivostrell/coding-agent/messages';
import { readRefusal } from '@kivostrell/protocol-proxy/refusal';
import { findCliCapability } from '../../contracts/authoring/capabilities.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { loadCapabilities } from '../cli-workflow/capabilities.ts';
import { type ExecutorRequest, SdkClaudeCodeExecutor } from '../executor/executor.ts';
import type { SdkQuery } from '../executor/run-query.ts';
import { getSdkMaxTurns, type SdkOptions } from '../executor/sdk-options.ts';
import { getAdditionalDirectories } from '../prompts/local-references.ts';
import { auditKivoStrellPromptPolicy } from '../prompts/prompt-policy.ts';
import { withinTime } from '../runs/within-time.ts';
import { writePromptPolicyAudit } from '../sessions/policy-audit-file.ts';
import { AgentMessages } from './agent-messages.ts';
import type { Execution } from './execution.ts';
import { type AgentPrompt, buildContextOverflowContinuationPrompt } from './prompts.ts';
import type { Supervisor } from './supervisor.ts';

interface PromptRunOptions {
  isRepair?: boolean;
  /** The live input is closed by then, and the completed ledger doesn't end the prompt. */
  allowAfterFinalGates?: boolean;
  /** Marks the continuation after an overflow, which gets no further one. */
  contextOverflowRetry?: boolean;
}

interface Attempt extends PromptRunOptions {
  lastMsgAt: number;
  /** Messages that the agent has taken from the input and not answered yet. */
  openInputs: number;
  isOver: boolean;
}

/** An agent that has another message to answer begins at once. */
const NEXT_TURN_MS = 10_000;

export class AgentDriver {
  readonly #execution: Execution;
  readonly #supervisor: Supervisor;
  readonly #executor: SdkClaudeCodeExecutor;
  readonly #request: ExecutorRequest;
  readonly #options: SdkOptions;
  readonly #messages: AgentMessages;

  /** Call it once the workspace is prepared. */
  constructor(execution: Execution, supervisor: Supervisor) {
    this.#execution = execution;
    this.#supervisor = supervisor;
    this.#executor = new SdkClaudeCodeExecutor(execution.run.server);
    this.#request = describeExecutorRequest(execution);
    this.#options = this.#executor.buildOptions(this.#request);
    this.#messages = new AgentMessages(execution);
  }

  /** For diagnosis only, so the agent doesn't wait for it. Never rejects. */
  async reportRuntime(): Promise<void> {
    const { run } = this.#execution;
    const [runtime, loaded] = await Promise.all([
      this.#executor.describeRuntime(this.#request, this.#options),
      loadCapabilities({ kivostrellCli: run.server.config.kivostrellCli }),
    ]);
    const agent = loaded.ok ? findCliCapability(loaded.manifest, this.#options.cliId) : null;
    run.report('executor_ready', { ...runtime, capabilities: agent?.capabilities ?? null });
  }

  /** Rejects if the prompt breaks the policy, the agent fails, or the run is aborted. */
  async runSdkPrompt(prompt: AgentPrompt, label: string, options: PromptRunOptions = {}) {
    const execution = this.#execution;
    const { order, signal } = execution.run;
    signal.throwIfAborted();
    const audit = auditKivoStrellPromptPolicy(prompt.platformText);
    writePromptPolicyAudit({ ...order, audit });
    if (!audit.ok) {
      const codes = audit.violations.map(({ code }) => code).join(', ');
      throw new Error(`prompt_policy failed: ${codes}`);
    }
    try {
      await this.#query(prompt.text, label, options);
    } catch (error) {
      signal.throwIfAborted();
      execution.lastSdkError = messageOf(error);
      const isOverflow = readRefusal(execution.lastSdkError) === 'context_length_exceeded';
      if (options.contextOverflowRetry || !isOverflow) throw error;
      this.#abandonSession(execution.lastSdkError);
      await this.runSdkPrompt(
        buildContextOverflowContinuationPrompt(execution, prompt),
        `${label}-fresh-session`,
        { ...options, contextOverflowRetry: true },
      );
    }
    signal.throwIfAborted();
  }

  async #query(text: string, label: string, options: PromptRunOptions): Promise<void> {
    const { run, input, gates, sessionId } = this.#execution;
    const attempt: Attempt = { ...options, lastMsgAt: Date.now(), openInputs: 0, isOver: false };
    const isLive = !options.allowAfterFinalGates;
    // The watchdog's delivery may have passed the last gate while a repair was being prepared.
    if (isLive && gates.isComplete) return;
    const userInputAtStart = input.lastUserInputAt;
    if (isLive) input.startWith(text);
    const query = this.#executor.run({
      cliId: this.#options.cliId,
      prompt: isLive ? countInputs(input.openReader(), attempt) : text,
      options: {
        ...this.#options,
        ...(sessionId && { resume: sessionId }),
        ...(options.isRepair && { maxTurns: getSdkMaxTurns(process.env, 'repair') }),
      },
    });
    const stopWatching = this.#supervisor.watch(label, () => attempt.lastMsgAt);
    try {
      const consuming = this.#consume(query, attempt);
      // The loop wakes only for messages, so with a silent agent it would miss the run's end.
      await Promise.race([consuming, run.ended, ...(isLive ? [gates.completion] : [])]);
      // The last gate may pass while the agent works on a follow-up, which the client saw accepted.
      const hasFollowUp = input.lastUserInputAt !== userInputAtStart && attempt.openInputs > 0;
      if (isLive && gates.isComplete && hasFollowUp) {
        input.close('delivery-gates-complete');
        await Promise.race([consuming, run.ended]);
      }
    } finally {
      attempt.isOver = true;
      stopWatching();
      input.detachReader();
      query.close();
    }
  }

  async #consume(query: SdkQuery, attempt: Attempt): Promise<void> {
    const { run, input } = this.#execution;
    /** Whether a result may have answered only the first of several messages. */
    let mayGoOn = false;
    while (true) {
      const next = query.next();
      const read: IteratorResult<AgentMessage> | undefined = await (mayGoOn
        ? withinTime(next, NEXT_TURN_MS)
        : next);
      if (!read || read.done || attempt.isOver || run.signal.aborted) return;
      mayGoOn = false;
      const message: AgentMessage = read.value;
      attempt.lastMsgAt = Date.now();
      this.#messages.handle(message);
      if (message.type !== 'result') continue;
      if (message.is_error || message.subtype !== 'success') {
        const isAtLimit = message.subtype === 'error_max_turns';
        const fallback = isAtLimit ? 'Reached maximum number of turns' : message.subtype;
        throw new Error(message.result || message.errors?.join('\n') || fallback);
      }
      // A query with an open input never ends by itself.
      // An outside agent doesn't say how many messages its turn took. If one is left, it goes on.
      attempt.openInputs -= message.num_inputs ?? 1;
      const isWaiting = input.awaitingUserInput && input.closedReason === null;
      mayGoOn = message.num_inputs === undefined && attempt.openInputs > 0 && !isWaiting;
      if (attempt.openInputs <= 0 && !isWaiting) return;
    }
  }

  #abandonSession(cause: string): void {
    const execution = this.#execution;
    const { run, gates, sessionId: oldSessionId } = execution;
    const kind = 'recoverable_context_overflow';
    console.warn(`[chat] context overflow ${run.ids}: ${run.mask(cause).slice(0, 300)}`);
    execution.forgetSession();
    run.patchRecord({
      status: 'recovering',
      recoverableReason: kind,
      providerProcessLive: false,
      providerSessionId: undefined,
    });
    const message = gates.t('progress.compact');
    run.report(kind, { oldSessionId, action: 'fresh_session_continuation', message });
    gates.emitProgressPhase('build', 'compact', kind);
  }
}

async function* countInputs(reader: AsyncIterable<UserInput>, attempt: Attempt) {
  for await (const message of reader) {
    attempt.openInputs++;
    yield message;
  }
}

function describeExecutorRequest(execution: Execution): ExecutorRequest {
  const { run, plan, references, installedApp, existingApp } = execution;
  const { kivostrellRoot, kivostrellCli } = run.server.config;
  const { route, cwd, permissionMode, appId, runId } = run.order;
  return {
    route,
    cwd,
    permissionMode,
    kivostrellCli,
    additionalDirectories: getAdditionalDirectories(kivostrellRoot, references, installedApp),
    targetAppId: appId,
    authoringRunId: runId,
    authoringStartedAt: run.startedAt,
    authoringPlanId: plan?.planId,
    authoringPlanRoot: run.server.plans.root,
    abortController: run.abortController,
    maxTurnsProfile: existingApp ? 'edit_execution' : 'create_execution',
    onProxyEnabled: (event) => run.send('health_event', event),
  };
}
