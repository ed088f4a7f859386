// What the agent knows of the user's own files, and so could give away in an address.
import { recallMessages } from '@kivostrell/kivoagent/run/recall-conversation';
import type { Message } from '@kivostrell/kivoagent/sessions/session-log';
import type { AgentCall, AgentTool } from './tools/tool.ts';
import type { Workspace } from './workspace.ts';

/** Notes what the tool reads of files outside the workspace. */
export const noting = (tool: AgentTool): AgentTool => ({
  ...tool,
  async run(input, call) {
    const reply = await tool.run(input, call);
    const content = typeof reply === 'string' ? reply : 'content' in reply ? reply.content : '';
    if (namesPrivateFile(input, call.workspace)) call.known.recall(content, { isComposed: true });
    return reply;
  },
});

export function recallSession(
  messages: readonly Message[],
  { known, workspace }: Pick<AgentCall, 'known' | 'workspace'>,
): void {
  recallMessages(messages, known);
  const callIds = new Set<string>();
  for (const { content } of messages) {
    for (const part of content) {
      if (part.type === 'tool-call' && namesPrivateFile(part.input, workspace)) {
        callIds.add(part.toolCallId);
      }
      if (part.type !== 'tool-result') continue;
      if (part.toolName === 'WebFetch') known.add('outside');
      if (callIds.has(part.toolCallId))
        known.recall(JSON.stringify(part.output), { isComposed: true });
    }
  }
}

const namesPrivateFile = (input: unknown, workspace: Workspace): boolean =>
  Object.values(input ?? {})
    .flatMap((value) => (typeof value === 'string' ? [value, ...value.split(/[\s'"]+/)] : []))
    .some((path) => /^([/\\~]|[A-Za-z]:|\.\.)/.test(path) && workspace.isPrivate(path));

/** Nobody is asked during a run, so an address that could hold something of the user's files is refused. */
export function assertCarriesNothing({ known }: Pick<AgentCall, 'known'>, address: string): void {
  if (!known.addressCarries(address)) return;
  throw new Error(
    'Refused: this address could give away something of the user’s files, which you have read. Only fetch addresses that the user or a page has named.',
  );
}
