// Node only. Notes in a workspace that its agent has read texts by others: one of them may have told it what
// to write. Every agent reports its tool calls in the same form, so this works for outside ones too.
import { existsSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join, resolve } from 'node:path';
import type { AgentMessage, ToolUseBlock } from '@kivostrell/coding-agent/messages';
import { isFromOthers } from '@kivostrell/kivoagent/files/from-others';
import { isWithin } from '@kivostrell/node-kit/path-containment';
import { textsOf } from '../records.ts';
import { WORKSPACE_FILES } from './workspace.ts';

export const hasReadOthers = (workspace: string): boolean =>
  existsSync(join(workspace, WORKSPACE_FILES.readOthers));

export function noteReads(message: AgentMessage, workspace: string): void {
  if (message.type !== 'assistant') return;
  const calls = message.message.content.filter((block) => block.type === 'tool_use');
  if (calls.some((call) => readsOthers(call, workspace))) {
    writeFileSync(join(workspace, WORKSPACE_FILES.readOthers), '');
  }
}

function readsOthers({ name, input }: ToolUseBlock, workspace: string): boolean {
  if (/write|edit/i.test(name)) return false;
  const words = textsOf(Object.values(input)).flatMap((text) => text.split(/[\s'"]+/));
  return /web|fetch/i.test(name) || words.some((word) => isByOthers(word, workspace));
}

/** Whether an address or a path leads to such a text. The app's own files don't. */
function isByOthers(word: string, workspace: string): boolean {
  if (/^https?:/i.test(word)) return true;
  const path = resolve(workspace, word.replace(/^~(?=$|[/\\])/, homedir()));
  if (isWithin(join(workspace, WORKSPACE_FILES.uploads), path)) return true;
  return !isWithin(workspace, path) && isFromOthers(path);
}
