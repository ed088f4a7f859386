// Tools that run programs and command lines through the host's providers.
import { existsSync } from 'node:fs';
import { z } from 'zod';
import type { ExecResult, ProcessStatus } from '../interface.ts';
import { scopeOf, settle } from './command-questions.ts';
import { judgeCommandLine, judgeProgram, leavesAppFolder } from './command-rules/command-policy.ts';
import { filesIn, homePathsIn, joinedPathsIn } from './command-rules/named-files.ts';
import { pageIn, withPageReport } from './command-rules/printed-page.ts';
import { describeOpen } from './documents.ts';
import { locate } from './places.ts';
import { watchCommand } from './text-sources.ts';
import { defineTool, failed, shorten, type ToolCall, type ToolOutput } from './tool.ts';

const maxTimeoutMs = 600_000;

export const execTool = defineTool({
  name: 'exec',
  description: 'Runs one program with its arguments, without a shell, in your folder or in `cwd`.',
  phase: 'executing',
  input: z.object({
    command: z.string().min(1),
    args: z.array(z.string()).default([]),
    cwd: z.string().optional(),
    timeout_ms: z.int().min(1).max(maxTimeoutMs).optional(),
  }),
  async run({ command, args, cwd, timeout_ms }, call) {
    const { execProvider } = call.host;
    if (!execProvider) return failed('Programs cannot be run here.');
    const workdir = await findFolder(cwd, call);
    // For a program that the host asks about, the user should not be asked twice.
    const isAsked = (await execProvider.isAllowed?.(command)) === false;
    const words = [command, ...args];
    const verdict = judgeProgram(words, scopeOf(call, workdir));
    const line = words.map(quote).join(' ');
    const refusal = isAsked ? undefined : await settle(verdict, line, cwd, call);
    if (refusal) return failed(refusal);
    const options = { cwd: workdir, ...(timeout_ms && { timeout: timeout_ms }) };
    const result = await noteOutput(line, workdir, call, () =>
      execProvider.exec(command, args, options),
    );
    call.commands.hasRefused ||= result.isDenied === true;
    return describeResult(result);
  },
});

/** Its syntax differs: old versions know no `&&`. */
const shellName = process.platform === 'win32' ? 'PowerShell' : 'the shell';

export const terminalTools = [
  defineTool({
    name: 'terminal',
    description: `Runs a command line in ${shellName}, in your folder or in \`cwd\`. With \`background\` it goes on while you work: look after it with \`process\`.`,
    phase: 'executing',
    input: z.object({
      command: z.string().min(1),
      cwd: z.string().optional(),
      timeout_ms: z.int().min(1).max(maxTimeoutMs).optional(),
      background: z.boolean().default(false),
    }),
    pageOf: ({ command }, answer) => pageIn(answer, command),
    async run({ command, cwd, timeout_ms, background }, call) {
      const terminal = call.host.terminalProvider;
      if (!terminal) return failed('Command lines cannot be run here.');
      const workdir = await findFolder(cwd, call);
      const scope = scopeOf(call, workdir);
      let verdict = judgeCommandLine(command, scope);
      if (verdict.kind === 'allow' && !scope.isChat && cwd && !(await locate(cwd, call)).app) {
        verdict = leavesAppFolder;
      }
      const refusal = await settle(verdict, command, cwd, call);
      if (refusal) return failed(refusal);
      if (background) {
        watchCommand(command, workdir, call)();
        const { sessionId, pid } = await terminal.spawn(command, { workdir });
        return `Started as ${sessionId} (process ${pid}). Nothing calls you when it ends, so promise no message then: the user has to ask for the result.`;
      }
      const options = { workdir, ...(timeout_ms && { timeout: timeout_ms }) };
      const execute = () => terminal.execute(withPageReport(command), options);
      return describeResult(await noteOutput(command, workdir, call, execute));
    },
  }),

  defineTool({
    name: 'process',
    description:
      'Looks after command lines that run in the background: `list`, `poll` (new output), `log` (all of it), `write` (to its input) or `kill`.',
    phase: 'executing',
    input: z.object({
      action: z.enum(['list', 'poll', 'log', 'write', 'kill']),
      id: z.string().default(''),
      data: z.string().default(''),
    }),
    async run({ action, id, data }, call) {
      const terminal = call.host.terminalProvider;
      if (!terminal) return failed('Command lines cannot be run here.');
      const processes = await terminal.listProcesses();
      if (action === 'list') {
        const lines = processes.map((one) => `${one.sessionId} ${stateOf(one)}: ${one.command}`);
        return lines.join('\n') || `Nothing runs in the background. ${mayBeUnfinished}`;
      }
      if (!processes.some(({ sessionId }) => sessionId === id)) {
        return failed(`"${id}" is not known any more. ${mayBeUnfinished}`);
      }
      switch (action) {
        case 'poll': {
          const news = await terminal.poll(id);
          return shorten(`${stateOf(news)}\n${news.newOutput}`);
        }
        case 'log':
          return shorten((await terminal.readLog(id)).output);
        case 'write': {
          // A shell may be reading it.
          const scope = { ...scopeOf(call, call.request.appDir), isChat: true };
          const refusal = await settle(judgeCommandLine(data, scope), data, undefined, call);
          if (refusal) return failed(refusal);
          await terminal.writeStdin(id, data);
          return 'Written.';
        }
        case 'kill':
          await terminal.kill(id);
          return 'Ended.';
      }
    },
  }),
];

const stateOf = ({ status, exitCode }: { status: ProcessStatus; exitCode?: number }) =>
  exitCode === undefined ? status : `${status} [exit ${exitCode}]`;

/** Ended processes are forgotten after a while, and all of them when the program quits. */
const mayBeUnfinished =
  'What ran earlier may have failed or been cut off, as when KivoStrell was closed: look at its results before you call it done.';

const quote = (word: string) =>
  /^[\w./:=@%+,-]+$/.test(word) ? word : `'${word.replaceAll("'", String.raw`'\''`)}'`;

/** Throws for a missing folder, which would otherwise show up as an obscure spawn error. */
async function findFolder(path = '.', call: ToolCall): Promise<string> {
  const { absolutePath } = await locate(path, call);
  if (!existsSync(absolutePath)) throw new Error(`There is no folder ${path}.`);
  return absolutePath;
}

/** Runs a program, and notes whose text it has printed. */
export async function noteOutput(
  text: string,
  workdir: string,
  call: ToolCall,
  execute: () => Promise<ExecResult>,
  isScript = false,
): Promise<ExecResult> {
  const notePrinted = watchCommand(text, workdir, call, isScript);
  let output: string | undefined;
  let hasStarted = true;
  try {
    const result = await execute();
    output = result.stdout + result.stderr;
    hasStarted = !result.isRefused;
    const files = isScript
      ? [...homePathsIn(text), ...joinedPathsIn(text)]
      : filesIn(text, workdir).map(({ path }) => path);
    const openNote = describeOpen(files);
    return openNote ? { ...result, stdout: `${openNote}\n${result.stdout}` } : result;
  } finally {
    if (hasStarted) notePrinted(output);
  }
}

export function describeResult({ stdout, stderr, exitCode }: ExecResult): ToolOutput {
  const parts = [stdout.trimEnd(), stderr && `[stderr]\n${stderr.trimEnd()}`, `[exit ${exitCode}]`];
  return { content: shorten(parts.filter(Boolean).join('\n')), isError: exitCode !== 0 };
}
