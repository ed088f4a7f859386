import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { appendUsageRow, type UsageLedgerInput, type UsageSurface } from './index.ts';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'usage-ledger-'));
});
afterEach(() => {
  vi.useRealTimers();
  rmSync(folder, { recursive: true, force: true });
});

const row = (id: string, surface: UsageSurface = 'kivoagent'): UsageLedgerInput => ({
  surface,
  id,
  inputTokens: 3,
  outputTokens: 5,
  reasoningTokens: undefined,
  costUsd: null,
  costSource: 'pricing-table',
  durationMs: 12,
  status: 'success',
});
const ledger = () => join(folder, 'token-usage', 'v1');
const lines = (file: string) =>
  readFileSync(join(ledger(), file), 'utf8')
    .trimEnd()
    .split('\n')
    .map((line) => JSON.parse(line));

test('rows land complete and in call order, in one file for each month and surface', async () => {
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2026-01-31T23:59:59.999Z') });
  for (let i = 0; i < 20; i++) appendUsageRow(folder, row(`r${i}`));
  appendUsageRow(folder, row('other', 'llm-streaming'));
  vi.setSystemTime(new Date('2026-02-01T00:00:00.000Z'));
  appendUsageRow(folder, row('next'));
  await vi.waitFor(() => expect(readdirSync(ledger()).sort()).toHaveLength(3));

  await vi.waitFor(() => expect(lines('2026-01.kivoagent.jsonl')).toHaveLength(20));
  const rows = lines('2026-01.kivoagent.jsonl');
  expect(rows.map((one) => one.id)).toEqual(Array.from({ length: 20 }, (_, i) => `r${i}`));
  expect(rows[0]).toEqual({
    ...row('r0'),
    schema: 'kivostrell.token_usage.v1',
    source: 'kivostrell',
    timestamp: '2026-01-31T23:59:59.999Z',
    cacheReadTokens: 0,
    cacheCreationTokens: 0,
    reasoningTokens: 0,
  });
  expect(lines('2026-02.kivoagent.jsonl')).toHaveLength(1);
});

test('a row that cannot be written is a warning, and later rows still land', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  appendUsageRow(undefined, row('nowhere'));
  writeFileSync(join(folder, 'token-usage'), 'in the way');
  appendUsageRow(folder, row('lost'));
  await vi.waitFor(() => expect(warn).toHaveBeenCalledOnce());
  rmSync(join(folder, 'token-usage'));
  appendUsageRow(folder, row('kept'));
  const file = `${new Date().toISOString().slice(0, 7)}.kivoagent.jsonl`;
  await vi.waitFor(() => expect(lines(file).map((one) => one.id)).toEqual(['kept']));
  warn.mockRestore();
});
