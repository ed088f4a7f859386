// Node only. Notes in a workspace that its agent has read texts by others: one of them may have told it what
// to write. Every agent reports its tool calls in the same form, so this works for outside ones too.
import { existsSync, readdirSync, writeFileSync } from 'node:fs';
import { basename, join, resolve } from 'node:path';
import type { AgentMessage, ToolUseBlock } from '@kivostrell/coding-agent/messages';
import { isFromOthers } from '@kivostrell/kivoagent/files/from-others';
import { canHoldOrder } from '@kivostrell/kivoagent/run/words';
import {
  isListing,
  withoutWrappers,
} from '@kivostrell/kivoagent/tools/command-rules/command-kinds';
import { scanCommands } from '@kivostrell/kivoagent/tools/command-rules/shell-parser';
import { isWithin } from '@kivostrell/node-kit/path-containment';
import { expandHome } from '@kivostrell/node-kit/user-folders';
import { isText, textsOf } from '../records.ts';
import { WORKSPACE_FILES } from './workspace.ts';

export const hasReadOthers = (workspace: string): boolean =>
  existsSync(join(workspace, WORKSPACE_FILES.readOthers));

export const noteReadOthers = (workspace: string): void =>
  writeFileSync(join(workspace, WORKSPACE_FILES.readOthers), '');

export function noteReads(message: AgentMessage, workspace: string): void {
  if (message.type !== 'assistant') return;
  const calls = message.message.content.filter((block) => block.type === 'tool_use');
  if (calls.some((call) => readsOthers(call, workspace))) noteReadOthers(workspace);
}

function readsOthers({ name, input }: ToolUseBlock, workspace: string): boolean {
  if (/write|edit/i.test(name)) return false;
  const texts = textsOf(Object.values(input));
  const words = texts.flatMap((text) => text.split(/[\s'"]+/));
  const commands = isText(input.command) ? scanCommands(input.command) : [];
  const programs = commands.map(({ words }) => withoutWrappers(words)[0] ?? '');
  const seesNames =
    /^(ls|list|glob)/i.test(name) || (programs.length > 0 && programs.every(isListing));
  const isRead = seesNames ? namesOrder : isByOthers;
  return /web|fetch/i.test(name) || words.some((word) => isRead(word, workspace));
}

const pathOf = (word: string, workspace: string) => resolve(workspace, expandHome(word));

/** Whether an address or a path leads to such a text. The app's own files don't. */
function isByOthers(word: string, workspace: string): boolean {
  if (/^https?:/i.test(word)) return true;
  const path = pathOf(word, workspace);
  // Attachments of the builder's chat, and of the chats that have handed it the request.
  if (/[\\/]\.?uploads([\\/]|$)/.test(path)) return true;
  return !isWithin(workspace, path) && isFromOthers(path);
}

/** The same for a list of files, which shows only their names. */
const namesOrder = (word: string, workspace: string): boolean =>
  isByOthers(word, workspace) && namesAt(pathOf(word, workspace)).some(canHoldOrder);

function namesAt(path: string): string[] {
  try {
    return readdirSync(path);
  } catch {
    return [basename(path)];
  }
}
