// Lets an app's agent read the app's stable copy: the tool and its instructions.
import type { ToolRouter } from '@kivostrell/kivoagent';
import { MAIN_CHAT_APP_ID } from '../../contracts/engine/vocabulary.ts';
import { isRecord } from '../../contracts/records.ts';
import { appendReadMainFilePrompt } from '../app-branch/read-main-file-prompt.ts';
import { readMainFileForAgent } from '../app-branch/read-main-file-tool.ts';

interface RunTarget {
  appId: string;
  op: string;
}

/** The main chat has no app, and an app's own chat does not work on its files. */
const hasStableCopy = ({ appId, op }: RunTarget) => appId !== MAIN_CHAT_APP_ID && op !== 'app-chat';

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

/** The run's instructions, plus those for the tool if the run has it. */
export function instructionsFor(run: RunTarget, instructions = ''): string {
  return hasStableCopy(run) ? appendReadMainFilePrompt(instructions) : instructions;
}
