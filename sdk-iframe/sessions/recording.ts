// What a run keeps of its agent's messages: the session to resume, and the tokens that were used.
import { randomUUID } from 'node:crypto';
import type { ResultMessage } from '@kivostrell/coding-agent/messages';
import { appendUsageRow } from '@kivostrell/usage-ledger';
import { toReverseDnsAppId } from '../../contracts/package/app-id.ts';
import type { RequestRoute } from '../model-proxy/request-route.ts';
import { getWorkspaceGeneration, type SdkSessions } from './sdk-sessions.ts';

interface SessionEntry {
  cwd: string;
  configHash: string;
  appDataRoot: string;
  lastRunId: string;
  installedAppId: string | null;
}

/** Also under the id with which the app is installed, where a later edit looks for it. */
export function recordSdkProviderSession(
  sessions: SdkSessions,
  appId: string,
  sessionId: string,
  entry: SessionEntry,
): void {
  const fields = { ...entry, workspaceGeneration: getWorkspaceGeneration(entry.cwd) };
  for (const id of new Set([appId, toReverseDnsAppId(appId) ?? appId])) {
    sessions.writeSdkSessionId(id, sessionId, fields);
  }
}

/** Returns at once and never throws. */
export function recordSdkUsage(
  result: Omit<ResultMessage, 'result' | 'errors'> & { stop_reason?: string },
  run: { runId: string | undefined; appId: string | undefined; route: RequestRoute },
): void {
  const { runId, appId, route } = run;
  const { session_id: sessionId, usage, total_cost_usd: cost } = result;
  const count = (value: unknown) => Number(value) || 0;
  const isAborted = [result.stop_reason, result.subtype].includes('aborted');
  appendUsageRow(process.env.KIVOSTRELL_LEDGER_DIR, {
    surface: 'sdk-iframe',
    // A session has one row per turn, and its turns have nothing that tells them apart.
    id: `${sessionId || runId || appId || 'sdk-iframe'}:${randomUUID()}`,
    appId,
    runId,
    sessionId: sessionId || undefined,
    dedupeKey: sessionId || undefined,
    provider: 'anthropic',
    model: route.upstreamModel || route.model || undefined,
    inputTokens: count(usage?.input_tokens),
    outputTokens: count(usage?.output_tokens),
    cacheReadTokens: count(usage?.cache_read_input_tokens),
    cacheCreationTokens: count(usage?.cache_creation_input_tokens),
    costUsd: typeof cost === 'number' ? cost : null,
    costSource: 'provider',
    durationMs: count(result.duration_ms),
    status: result.is_error ? 'error' : isAborted ? 'aborted' : 'success',
  });
}
