import { randomUUID } from 'node:crypto';
import type { RunEndedEvent } from '@kivostrell/kivoagent';
import { appendUsageRow } from '@kivostrell/usage-ledger';
import { getUserDataDir } from '../../core/paths.ts';

/** Writes one usage ledger line for every finished run, whoever started it. */
export function recordRunEndedToLedger(
  event: RunEndedEvent,
  run: { appId?: string; runId?: string },
): void {
  const { provider, model, stats, reason } = event;
  const runId = run.runId ?? event.runId;
  appendUsageRow(getUserDataDir(), {
    surface: 'kivoagent',
    id: runId || randomUUID(),
    appId: run.appId,
    runId,
    provider: provider || undefined,
    model: model || undefined,
    inputTokens: stats.inputTokens,
    outputTokens: stats.outputTokens,
    cacheReadTokens: stats.cacheReadTokens,
    cacheCreationTokens: stats.cacheCreationTokens,
    reasoningTokens: stats.reasoningTokens,
    costUsd: stats.estimatedCostUsd,
    costSource: 'pricing-table',
    durationMs: stats.elapsedMs,
    modelCalls: stats.modelCalls,
    toolCalls: stats.toolCalls,
    status: reason === 'completed' ? 'success' : reason === 'aborted' ? 'aborted' : 'error',
  });
}
