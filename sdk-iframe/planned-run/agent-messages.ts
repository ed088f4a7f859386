// What a run does with each message of its agent, before it passes the message on to its readers.
import type { AgentMessage } from '@kivostrell/coding-agent/messages';
import { contentOf, summarizeSdkMessage } from '../executor/message-summary.ts';
import { TODO_UPDATE_TOOL } from '../executor/sdk-options.ts';
import { createSdkMessageLedgerBridge } from '../gates/message-bridge.ts';
import { hashRunConfig } from '../runs/run-store.ts';
import {
  assistantTextRequestsUserInput,
  suppressPrematureDoneCard,
} from '../runtime/assistant-text.ts';
import { assistantTextHasCard } from '../runtime/card-fence-parser.ts';
import { recordSdkProviderSession, recordSdkUsage } from '../sessions/recording.ts';
import type { Execution } from './execution.ts';
import { buildAuthoringContinuitySummary } from './prompts.ts';
import type { PlannedRun } from './run.ts';
import { agentTexts } from './texts.ts';

export class AgentMessages {
  readonly #execution: Execution;
  readonly #bridge: ReturnType<typeof createSdkMessageLedgerBridge>;
  #reportedSessionId: string | undefined;

  constructor(execution: Execution) {
    this.#execution = execution;
    this.#bridge = createSdkMessageLedgerBridge(execution.gates);
  }

  handle(message: AgentMessage): void {
    const { run } = this.#execution;
    this.#recordSession(message.session_id);
    // Deltas come by the thousand, and the whole answer follows them.
    if (message.type !== 'stream_event') {
      console.log(`[chat] ${run.ids} ${summarizeSdkMessage(run.mask(message))}`);
      if (message.type === 'system') this.#onSystemMessage(message);
      this.#onToolActivity(message);
    }
    const forwarded = suppressPrematureDoneCard(message);
    if (forwarded?.type === 'assistant') this.#noteQuestion(forwarded);
    if (forwarded) run.send('message', { ...forwarded });
    if (message.type === 'result') recordSdkUsage(message, run.order);
  }

  /** Every message carries the id, but recording it rewrites several files. */
  #recordSession(sessionId: string | undefined): void {
    if (!sessionId || sessionId === this.#reportedSessionId) return;
    this.#reportedSessionId = sessionId;
    const execution = this.#execution;
    const { run } = execution;
    const { server, order } = run;
    run.patchRecord({
      status: 'agent_running',
      providerSessionId: sessionId,
      providerProcessLive: true,
    });
    // Writing a resumed session again would reset its resume budget.
    if (sessionId === execution.sessionId) return;
    execution.sessionId = sessionId;
    recordSdkProviderSession(server.sessions, order.appId, sessionId, {
      ...sessionContextOf(run),
      appDataRoot: server.config.appDataRoot,
      lastRunId: order.runId,
      installedAppId: execution.installedApp?.appId ?? null,
    });
  }

  #onSystemMessage(message: Extract<AgentMessage, { type: 'system' }>): void {
    const execution = this.#execution;
    if (message.subtype === 'api_retry') {
      const { attempt, max_retries: maxRetries, retry_delay_ms: retryDelayMs, error } = message;
      execution.providerRetryUntilAt = Date.now() + (retryDelayMs || 0);
      execution.run.report('provider_api_retry', { attempt, maxRetries, retryDelayMs, error });
    }
    if (message.subtype === 'compact_boundary') {
      const continuitySummary = buildAuthoringContinuitySummary(execution);
      execution.run.report('context_compacted', { continuitySummary });
      execution.input.push(agentTexts.compacted(continuitySummary));
    }
  }

  #onToolActivity(message: AgentMessage): void {
    this.#bridge.process(message);
    for (const part of contentOf(message)) {
      if (part.type !== 'tool_use') continue;
      this.#execution.sawAnyTool = true;
      if (part.name === TODO_UPDATE_TOOL) this.#execution.todos.applyModelTodoUpdate(part.input);
    }
  }

  /** Only the agent's latest answer counts: one that goes on working is not waiting. */
  #noteQuestion(message: AgentMessage): void {
    const execution = this.#execution;
    const parts = contentOf(message);
    const text = parts.map((part) => (part.type === 'text' ? part.text : '')).join('');
    const isWorking = parts.some(({ type }) => type === 'tool_use');
    const hasAskCard = !isWorking && assistantTextHasCard(text, 'ask');
    // "Would you like a dark mode too?" after the work is done must not hold up the delivery.
    const isBlockingQuestion =
      !isWorking && assistantTextRequestsUserInput(text) && !execution.hasAuthoredEntry();
    execution.input.awaitingInteractiveAsk = hasAskCard;
    execution.input.awaitingUserInput = hasAskCard || isBlockingQuestion;
    execution.choiceAskCardSeen ||= execution.input.awaitingUserInput;
  }
}

/** What a stored conversation must have in common with a run that resumes it. */
export function sessionContextOf({ server, order: { cwd, route } }: PlannedRun) {
  const { protocol, baseUrl, model, upstreamModel } = route;
  const configHash = hashRunConfig([server.config.agent, protocol, baseUrl, model, upstreamModel]);
  return { cwd, configHash };
}
