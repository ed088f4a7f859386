// Totals of the agent's runs, from its rows in the usage ledger.
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { isRecord } from '../../../contracts/records.ts';
import { attempt, parseJson, sum, textOf } from './values.ts';

const hourMs = 3_600_000;
const maxTopApps = 5;

export function buildUsageStats(ledgerFolder: string) {
  const files = attempt(() => readdirSync(ledgerFolder));
  const runs = (files ?? [])
    .filter((name) => name.endsWith('.kivoagent.jsonl'))
    .flatMap((name) => attempt(() => readFileSync(join(ledgerFolder, name), 'utf8').split('\n')))
    .map(parseJson)
    .filter(isRecord);
  const numbers = (field: string) => runs.map((run) => Number(run[field])).filter(Number.isFinite);
  const countOf = (status: string) => runs.filter((run) => run.status === status).length;
  const durations = numbers('durationMs').filter((duration) => duration > 0);
  const runsOfApp = Map.groupBy(runs, (run) => textOf(run.appId));
  return {
    available: !!files,
    sessionCount: runs.length,
    tokensIn: sum(numbers('inputTokens')),
    tokensOut: sum(numbers('outputTokens')),
    llmCalls: sum(numbers('modelCalls')),
    toolCalls: sum(numbers('toolCalls')),
    successCount: countOf('success'),
    failureCount: countOf('error'),
    avgDurationMs: Math.round(sum(durations) / (durations.length || 1)),
    sessionsLastHour: runs.filter((run) => startOf(run) > Date.now() - hourMs).length,
    topApps: [...runsOfApp]
      .flatMap(([appId, { length: count }]) => (appId ? { appId, count } : []))
      .sort((one, other) => other.count - one.count)
      .slice(0, maxTopApps),
  };
}

/** A row is stamped when its run ends. */
const startOf = (run: Record<string, unknown>) =>
  Date.parse(String(run.timestamp)) - Number(run.durationMs);
