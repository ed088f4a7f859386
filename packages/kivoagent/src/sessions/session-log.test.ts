import { appendFileSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { appendMessages, inWorkspace, type Message, readContext, startLog } from './session-log.ts';

test('an agent is told of a log that it can read, and of no whole path', () => {
  const cases: [path: string, shown: string][] = [
    ['/home/ada/.kivostrell/workspace/sessions/chat.logs/a.jsonl', 'sessions/chat.logs/a.jsonl'],
    [String.raw`C:\Users\ada\workspace\sessions\chat.logs\a.jsonl`, 'sessions/chat.logs/a.jsonl'],
    ['/home/ada/.kivostrell/agent-sessions/a.jsonl', ''],
  ];
  for (const [path, shown] of cases) expect(inWorkspace(path)).toBe(shown);
});

test('what follows a message that a full disk has cut off is kept', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'session-log-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  vi.spyOn(console, 'warn').mockReturnValue();
  const path = join(folder, 'a.jsonl');
  const message = (text: string): Message => ({ role: 'user', content: [{ type: 'text', text }] });
  startLog(path, 'a');
  await appendMessages(path, [message('First')]);
  appendFileSync(path, '{"kind":"message","mess');
  await appendMessages(path, [message('Next')]);
  expect((await readContext(path, 'a')).messages).toEqual([message('First'), message('Next')]);
});
