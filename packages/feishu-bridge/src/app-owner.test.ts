import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { getCachedAppOwner, rememberAppOwner } from './app-owner.ts';
import type { LarkClient } from './lark-client.ts';

test('a cached owner expires after 30 days, or when the clock was ahead at that time', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'owner-'));
  vi.useFakeTimers({ toFake: ['Date'] });
  onTestFinished(() => {
    vi.useRealTimers();
    rmSync(folder, { recursive: true });
  });
  const file = join(folder, 'owners.json');
  const client = { request: async () => ({ app: { creator_id: 'ou_new' } }) } as object;
  const now = Date.now();
  const cases: [ageDays: number, owner: string][] = [
    [29, 'ou_old'],
    [31, 'ou_new'],
    [-365, 'ou_new'],
  ];
  for (const [ageDays, owner] of cases) {
    vi.setSystemTime(now - ageDays * 86_400_000);
    rememberAppOwner('bot', 'ou_old', file);
    vi.setSystemTime(now);
    expect(await getCachedAppOwner(client as LarkClient, 'bot', file), `${ageDays}`).toBe(owner);
  }
});
