import { readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { useTemporaryUserData } from '../../testing/user-data.ts';
import { audit } from './audit-log.ts';

test('a full log rolls over, and secrets never reach it', async () => {
  vi.stubEnv('KIVOSTRELL_DEV_GRANT_HMAC_KEY', 'k'.repeat(32));
  vi.spyOn(console, 'warn').mockReturnValue();
  const file = join(await useTemporaryUserData(), 'device-audit.jsonl');
  writeFileSync(file, Buffer.alloc(10 * 2 ** 20));
  const meta = { apiKey: 7, list: [{ my_password: {} }, '{"PWD": "x"}', 'Bearer a.b-c rest'] };
  audit({ category: 'device', action: 'test', outcome: 'ok', meta });

  expect(statSync(`${file}.1.jsonl`).size).toBe(10 * 2 ** 20);
  expect(JSON.parse(readFileSync(file, 'utf8').split('\t')[0] ?? '').meta).toEqual({
    apiKey: '[REDACTED]',
    list: [{ my_password: '[REDACTED]' }, '{"PWD": "[REDACTED]"}', 'Bearer [REDACTED] rest'],
  });
});
