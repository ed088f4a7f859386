// The agent of an app may look at the app's stable copy: one tool, and the words that introduce it.
import type { ToolRouter } from '@kivostrell/kivoagent';
import { MAIN_CHAT_APP_ID } from '../../contracts/engine/vocabulary.ts';
import { isRecord } from '../../contracts/records.ts';
import { appendReadMainFilePrompt } from '../app-branch/read-main-file-prompt.ts';
import { readMainFileForAgent } from '../app-branch/read-main-file-tool.ts';

interface RunPlace {
  appId: string;
  op: string;
}

/** The main chat works on no app, and what an app asks in its own chat is none of its files. */
const hasStableCopy = ({ appId, op }: RunPlace) => appId !== MAIN_CHAT_APP_ID && op !== 'app-chat';

export const stableCopyTools: ToolRouter = {
  listTools: (run) =>
    hasStableCopy(run)
      ? [
          {
            name: 'readMainFile',
            description: 'Reads one text file of the stable version of the app.',
            inputSchema: {
              type: 'object',
              properties: {
                relativePath: { type: 'string', description: 'From the root of the app.' },
              },
              required: ['relativePath'],
            },
          },
        ]
      : [],
  async invokeTool({ appId, args }) {
    const path = isRecord(args) ? args.relativePath : undefined;
    const relativePath = typeof path === 'string' ? path : '';
    const result = await readMainFileForAgent({ appId, relativePath });
    return result.ok
      ? { content: result.content }
      : { content: `${result.error.code}: ${result.error.message}`, isError: true };
  },
};

/** The run's own instructions, with those for the tool where the run has it. */
export function instructionsFor(run: RunPlace, instructions = ''): string {
  return hasStableCopy(run) ? appendReadMainFilePrompt(instructions) : instructions;
}
