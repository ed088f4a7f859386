import { globSync, mkdtempSync, readFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import { readRequestRoute } from '../model-proxy/request-route.ts';
import { recordSdkUsage } from './recording.ts';

afterEach(() => void vi.unstubAllEnvs());

test('turns of one session get rows of their own, even if they look the same', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'ledger-'));
  vi.stubEnv('KIVOSTRELL_LEDGER_DIR', folder);
  const result = {
    type: 'result',
    subtype: 'success',
    session_id: 's1',
    is_error: false,
    duration_ms: 5,
    num_turns: 3,
    total_cost_usd: 0.12,
    usage: {
      input_tokens: 1,
      output_tokens: 2,
      cache_read_input_tokens: 0,
      cache_creation_input_tokens: 0,
    },
  } as const;
  const run = { runId: 'r1', appId: 'a', route: readRequestRoute({}) };
  recordSdkUsage(result, run);
  recordSdkUsage(result, run);

  const readIds = () =>
    globSync(join(folder, '**/*.sdk-iframe.jsonl'))
      .flatMap((file) => readFileSync(file, 'utf8').trimEnd().split('\n'))
      .map((line) => JSON.parse(line))
      .filter(({ dedupeKey }) => dedupeKey === 's1')
      .map(({ id }) => id);
  await vi.waitFor(() => expect(readIds()).toHaveLength(2));
  expect(new Set(readIds()).size).toBe(2);
});
