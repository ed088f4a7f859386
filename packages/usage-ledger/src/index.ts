import { appendFile, mkdir } from 'node:fs/promises';
import { join } from 'node:path';

/** The feature that used the tokens. Each surface has its own files, written by one process. */
export type UsageSurface = 'kivoagent' | 'sdk-iframe' | 'llm-streaming';

export interface UsageLedgerInput {
  surface: UsageSurface;
  /** Identity of the row within its surface. */
  id: string;
  appId?: string | undefined;
  runId?: string | undefined;
  /** The model provider's session. */
  sessionId?: string | undefined;
  /** Rows with the same key belong to one provider session. */
  dedupeKey?: string | undefined;
  provider?: string | undefined;
  model?: string | undefined;
  inputTokens: number;
  outputTokens: number;
  cacheReadTokens?: number | undefined;
  cacheCreationTokens?: number | undefined;
  reasoningTokens?: number | undefined;
  /** Null when the cost is unknown. */
  costUsd: number | null;
  /** An estimate from a price table, or the provider's own figure. */
  costSource: 'pricing-table' | 'provider';
  durationMs: number;
  modelCalls?: number;
  toolCalls?: number;
  status: 'success' | 'error' | 'aborted';
}

export interface UsageLedgerRow extends UsageLedgerInput {
  schema: 'kivostrell.token_usage.v1';
  source: 'kivostrell';
  timestamp: string;
}

/** The last write queued for each file, so that lines land in call order. */
const lastWrites = new Map<string, Promise<void>>();

export const usageFolderOf = (ledgerDir: string) => join(ledgerDir, 'token-usage', 'v1');

/** Queues one row and returns at once. It never throws: a row that can't be written is lost. */
export function appendUsageRow(ledgerDir: string | undefined, input: UsageLedgerInput): void {
  if (!ledgerDir) return;
  try {
    const row = completeRow(input, new Date().toISOString());
    const folder = usageFolderOf(ledgerDir);
    const file = join(folder, `${row.timestamp.slice(0, 7)}.${row.surface}.jsonl`);
    const line = `${JSON.stringify(row)}\n`;
    const previous = lastWrites.get(file) ?? Promise.resolve();
    lastWrites.set(
      file,
      previous.then(() => appendLine(folder, file, line)),
    );
  } catch (error) {
    console.warn('[usage-ledger] appendUsageRow failed:', error);
  }
}

function completeRow(input: UsageLedgerInput, timestamp: string): UsageLedgerRow {
  const row = {
    schema: 'kivostrell.token_usage.v1' as const,
    source: 'kivostrell' as const,
    timestamp,
    cacheReadTokens: 0,
    cacheCreationTokens: 0,
    reasoningTokens: 0,
    ...input,
  };
  row.cacheReadTokens ??= 0;
  row.cacheCreationTokens ??= 0;
  row.reasoningTokens ??= 0;
  return row;
}

async function appendLine(folder: string, file: string, line: string): Promise<void> {
  try {
    await mkdir(folder, { recursive: true });
    await appendFile(file, line);
  } catch (error) {
    console.warn('[usage-ledger] failed to write usage row:', error);
  }
}
