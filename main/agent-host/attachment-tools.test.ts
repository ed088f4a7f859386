import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { HostOwnedToolContext } from '@kivostrell/agent-sdk/host';
import { expect, test } from 'vitest';
import { useTemporaryUserData } from '../../testing/user-data.ts';
import { attachmentTools } from './attachment-tools.ts';

test('a long attachment is read in pages that cut no character', async () => {
  const path = join(await useTemporaryUserData(), 'notes.txt');
  const text = `a${'季度报告'.repeat(5_000)}`;
  writeFileSync(path, text);
  const session = { id: 's', appId: 'app.local.a', name: 's', owner: 'shell' } as const;
  const [tool] = await attachmentTools(
    { ...session, attachedPaths: new Set([path]) },
    { hasSessionTool: () => false },
  );
  let read = '';
  for (let offset: number | undefined = 0; offset !== undefined; ) {
    const reply = await tool?.execute({ path, offset }, {} as HostOwnedToolContext);
    const page = reply?.ok ? String(reply.data) : '';
    const next = /\n\[continue with offset (\d+) of \d+\]$/.exec(page);
    read += next ? page.slice(0, next.index) : page;
    offset = next ? Number(next[1]) : undefined;
  }
  expect(read).toBe(text);
});
