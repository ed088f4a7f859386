// Lets the agent read the stable copy of an app: the tool and its instructions.
import type { ToolRouter } from '@kivostrell/kivoagent';
import { isRecord } from '../../contracts/records.ts';
import { appendReadMainFilePrompt } from '../app-branch/read-main-file-prompt.ts';
import { readMainFileForAgent } from '../app-branch/read-main-file-tool.ts';
import { listAppIds } from '../app-home/app-paths.ts';
import { findChatDir } from './engine-folders.ts';

interface RunTarget {
  appId: string;
  op: string;
}

/** A chat belongs to no app, so its agent names one in each call. */
const isChat = ({ appId }: RunTarget) => findChatDir(appId) !== undefined;

/** An app's own chat does not work on the app's files. */
const worksOnFiles = ({ op }: RunTarget) => op !== 'app-chat';

const relativePath = { type: 'string', description: 'From the root of the app.' };

const toolOfApp = {
  name: 'readMainFile',
  description: 'Reads one text file of the stable version of the app.',
  inputSchema: { type: 'object', properties: { relativePath }, required: ['relativePath'] },
};

const toolOfChat = {
  name: 'readMainFile',
  description:
    "Reads one text file of an app's stable version. Only for requests that refer to that version, such as to compare the current files with it or to take code back from it.",
  inputSchema: {
    type: 'object',
    properties: { appId: { type: 'string' }, relativePath },
    required: ['appId', 'relativePath'],
  },
};

export const stableCopyTools: ToolRouter = {
  listTools: (run) => (worksOnFiles(run) ? [isChat(run) ? toolOfChat : toolOfApp] : []),
  async invokeTool(run) {
    const args = isRecord(run.args) ? run.args : {};
    const appId = isChat(run) ? textOf(args.appId) : run.appId;
    if (isChat(run) && !(await listAppIds()).includes(appId)) {
      return { content: `NOT_FOUND: There is no app "${appId}".`, isError: true };
    }
    const result = await readMainFileForAgent({ appId, relativePath: textOf(args.relativePath) });
    return result.ok
      ? { content: result.content, appId }
      : { content: `${result.error.code}: ${result.error.message}`, isError: true };
  },
};

const textOf = (value: unknown) => (typeof value === 'string' ? value : '');

/** The instructions for the tool of an app's run. A chat's tool needs none. */
export function instructionsFor(run: RunTarget): string {
  return worksOnFiles(run) && !isChat(run) ? appendReadMainFilePrompt('') : '';
}
