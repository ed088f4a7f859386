// A tool that looks like a shell to the model but starts none: it knows a fixed set of commands.
import { parsePlainLine } from '@kivostrell/kivoagent/tools/command-rules/shell-parser';
import { defineTool, failed, shorten } from '@kivostrell/kivoagent/tools/tool';
import { messageOf } from '@kivostrell/node-kit/message-of';
import { z } from 'zod';
import { cat, cp, ls, mkdir, mv, rm } from './file-commands.ts';
import { git, kivoapp } from './program-commands.ts';
import type { AgentCall, AgentTool } from './tool.ts';

type Command = (args: string[], call: AgentCall) => Promise<string>;

const readingCommands = new Map<string, Command>(Object.entries({ ls, cat }));
const allCommands = new Map<string, Command>(
  Object.entries({ ls, cat, mkdir, cp, mv, rm, git, kivoapp }),
);

const knownCommands =
  'ls, cat, mkdir, cp, mv, rm; `git clone <https URL>` (into .kivostrell/sources); `kivoapp` with create prepare, edit prepare, skill, rules, capabilities, check, inspect or logs. Commands may be joined with && and stop at the first failure. There are no pipes, redirections, wildcards or variables.';

export const bashTool: AgentTool = defineTool({
  name: 'Bash',
  description: `Runs a command in the workspace. This is not a real shell. It knows only: ${knownCommands}`,
  phase: 'writing',
  input: z.object({ command: z.string().min(1), description: z.string().optional() }),
  async run({ command }, call) {
    const known = call.isReadOnly ? readingCommands : allCommands;
    const commands = parseCommands(command, call.childEnv.KIVOSTRELL_TARGET_APP_ID ?? '');
    if (!commands?.every(([name = '']) => known.has(name))) {
      const list = call.isReadOnly ? 'ls and cat, in plan mode.' : knownCommands;
      return failed(`Refused: nothing was run. The available commands are: ${list}`);
    }
    const output: string[] = [];
    const joined = () => shorten(output.filter(Boolean).join('\n'));
    try {
      for (const [name = '', ...args] of commands) {
        call.signal.throwIfAborted();
        output.push((await known.get(name)?.(args, call)) ?? '');
      }
    } catch (error) {
      output.push(messageOf(error));
      return failed(joined());
    }
    return joined() || 'Done.';
  },
});

/**
 * Prompts spell `kivoapp` for a real shell: through variables, after an environment switch. Windows
 * takes both kinds of slash, and a plain line holds no backslash.
 */
function parseCommands(line: string, targetAppId: string): string[][] | undefined {
  const plain = line
    .replace(/(?:\b\w+=1 +)?"\$KIVOSTRELL_NODE" +"\$KIVOSTRELL_CLI"/g, 'kivoapp')
    .replaceAll('"$KIVOSTRELL_TARGET_APP_ID"', () => `'${targetAppId}'`)
    .replace(/(?<!\\)\\+(?=[\p{L}\p{N}_.])/gu, '/');
  const hasPipe = plain.replace(/'[^']*'|"[^"]*"/g, '').includes('|');
  return hasPipe ? undefined : parsePlainLine(plain);
}
