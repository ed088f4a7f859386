// What runs of a messenger may do while they hold text that can pose as an order. The user of such a run
// is asked at the desktop, if at all.
import type { FileLimit } from '../events.ts';
import { inLocale, type ToolCall, type ToolRun } from './tool.ts';

/** Other people's messages must neither run commands nor reach the user's files and data. */
export async function mayLeaveFolder(
  call: ToolCall,
  purpose: string,
): Promise<boolean | undefined> {
  const { request, known } = call;
  if (!request.askAtDesktop || !known.has('people')) return true;
  const [title, why] = inLocale(
    request,
    [
      'Let your bot do this?',
      'That chat has messages of others, and this may be their wish, not yours.',
    ],
    ['允许机器人这样做吗？', '该会话中有其他人的消息，这可能是他们的意图，而不是你的。'],
  );
  const description = `${why}\n\n${purpose}`;
  return call.confirm({ title, description, risk: 'high', isDenyFirst: true });
}

/** What a question shows of a tool's call. */
export function describeCall(toolName: string, input: unknown): string {
  const fields = Object.entries(input ?? {}).map(
    ([name, value]) => `${name}: ${typeof value === 'string' ? value : JSON.stringify(value)}`,
  );
  return [toolName, ...fields].join('\n');
}

export const notAllowed =
  'Not done: others have written in this chat, and the user has not allowed it.';

/**
 * When the agent began what it is at. A yes by phone starts a new run, which repeats the call, but not what was
 * written for it. The question has to be the same then, or the user would be asked again.
 */
export const beganAt = ({ commands, startedAt }: ToolRun): number =>
  commands.earlier?.unansweredSince ?? startedAt;

/**
 * Which files the answer may send, if not any. A page that an earlier run has read does not count: the
 * user still gets files by asking for them.
 */
export function fileLimitOf(run: ToolRun) {
  const { request, known, outbox } = run;
  const isLimited = known.has('people') || known.hasNew('outside');
  if (!request.askAtDesktop || !isLimited) return undefined;
  const allowed = outbox.map(({ filePath }) => filePath);
  return { folder: request.appDir, since: beganAt(run), allowed } satisfies FileLimit;
}
