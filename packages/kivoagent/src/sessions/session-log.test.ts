import { expect, test } from 'vitest';
import { inWorkspace } from './session-log.ts';

test('an agent is told of a log that it can read, and of no whole path', () => {
  const cases: [path: string, shown: string][] = [
    ['/home/ada/.kivostrell/workspace/sessions/chat.logs/a.jsonl', 'sessions/chat.logs/a.jsonl'],
    [String.raw`C:\Users\ada\workspace\sessions\chat.logs\a.jsonl`, 'sessions/chat.logs/a.jsonl'],
    ['/home/ada/.kivostrell/agent-sessions/a.jsonl', ''],
  ];
  for (const [path, shown] of cases) expect(inWorkspace(path)).toBe(shown);
});
