// Tools that run programs and command lines through the host's providers.
import { existsSync } from 'node:fs';
import { z } from 'zod';
import type { ExecResult, RunRequest } from '../interface.ts';
import {
  type CommandScope,
  judgeCommandLine,
  judgeProgram,
  leavesAppFolder,
  type Verdict,
} from './command-policy.ts';
import { onlyReadsAndLoads, receiversOf } from './outgoing.ts';
import { locate, sourceOfOutput } from './places.ts';
import { defineTool, failed, inLocale, shorten, type ToolCall, type ToolOutput } from './tool.ts';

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
    call.known.add(sourceOfOutput(line, workdir));
    const options = { cwd: workdir, ...(timeout_ms && { timeout: timeout_ms }) };
    const result = await execProvider.exec(command, args, options);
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
      call.known.add(sourceOfOutput(command, workdir));

      if (background) {
        const { sessionId, pid } = await terminal.spawn(command, { workdir });
        return `Started as ${sessionId} (process ${pid}).`;
      }
      const options = { workdir, ...(timeout_ms && { timeout: timeout_ms }) };
      return describeResult(await terminal.execute(command, options));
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
      switch (action) {
        case 'list': {
          const processes = await terminal.listProcesses();
          const lines = processes.map((one) => `${one.sessionId} ${one.status}: ${one.command}`);
          return lines.join('\n') || 'Nothing runs in the background.';
        }
        case 'poll': {
          const { status, newOutput, exitCode } = await terminal.poll(id);
          const end = exitCode === undefined ? '' : ` [exit ${exitCode}]`;
          return shorten(`${status}${end}\n${newOutput}`);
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

const quote = (word: string) =>
  /^[\w./:=@%+,-]+$/.test(word) ? word : `'${word.replaceAll("'", String.raw`'\''`)}'`;

/** Throws for a missing folder, which would otherwise show up as an obscure spawn error. */
async function findFolder(path = '.', call: ToolCall): Promise<string> {
  const { absolutePath } = await locate(path, call);
  if (!existsSync(absolutePath)) throw new Error(`There is no folder ${path}.`);
  return absolutePath;
}

export function scopeOf({ request, host, startedAt, commands }: ToolCall, workdir: string) {
  const ownFolders = [request.appDir, ...(host.appsDir ? [host.appsDir] : [])];
  const place = { workdir, ownFolders, startedAt };
  return { isChat: request.op === 'chat', place, ...commands } satisfies CommandScope;
}

/** Asks the user if need be. Resolves to the reason why the command may not run, if there is one. */
export async function settle(
  verdict: Verdict,
  command: string,
  cwd: string | undefined,
  call: ToolCall,
  isScript = false,
): Promise<string | undefined> {
  if (verdict.kind === 'refuse') return `This command is refused: ${verdict.reason}.`;
  const { commands, known, request } = call;
  const onlyReads = !isScript && onlyReadsAndLoads(command, known);
  const receivers = known.has() && !onlyReads ? receiversOf(command, isScript) : undefined;
  const receiver = receivers?.join(', ') ?? '';
  const sends = receivers !== undefined && known.carries(command, receiver);
  const isLed = !onlyReads && (known.hasNew('outside') || known.hasNew('people'));
  if (isLed && commands.mayRunPrograms === false) return noPrograms;
  if (verdict.kind === 'allow' && !sends) {
    if (!isLed || commands.mayRunPrograms) return undefined;
    const answer = await call.confirm({ ...programsQuestion(request, command), ...strangers });
    if (answer !== undefined) commands.mayRunPrograms = answer;
    commands.hasRefused ||= answer === false;
    return answer ? undefined : answer === false ? noPrograms : nobodyThere('it runs a program');
  }

  const reason = verdict.kind === 'ask' ? verdict.reason : 'it can send something';
  const [title, why, folder] = inLocale(
    request,
    [
      sends
        ? `Let this command send something${receiver && ` to ${receiver}`}?`
        : 'Run this command?',
      verdict.kind === 'ask' && `Why you are asked: ${verdict.reason}.`,
      'Folder: ',
    ],
    [
      sends ? `允许这条命令${receiver && `向 ${receiver} `}发送内容吗？` : '要运行这条命令吗？',
      verdict.kind === 'ask' && `询问原因：${verdict.reasonZh}。`,
      '文件夹：',
    ],
  );
  // The same command does more harm elsewhere than in the run's own folder.
  const place = cwd && `${folder}${(await locate(cwd, call)).absolutePath}`;
  // The command comes last: a long one would hide the rest.
  const details = [why, place].filter(Boolean).join('\n');
  const description = [details, command].filter(Boolean).join('\n\n');
  const isDenyFirst = sends || isLed;
  const answer = await call.confirm({ title, description, risk: 'high', isDenyFirst });
  if (answer) {
    if (verdict.kind === 'ask') commands.allowedWrites.push(...(verdict.writes ?? []));
    known.allow(command, receiver);
    return undefined;
  }
  commands.hasRefused ||= answer === false;
  return answer === false ? `The user did not allow this command: ${reason}.` : nobodyThere(reason);
}

const strangers = { risk: 'high', isDenyFirst: true } as const;

const programsQuestion = (request: RunRequest, command: string) => {
  const [title, why] = inLocale(
    request,
    [
      'May this task run programs on your computer?',
      'It has read texts by others, which can hold orders of theirs. First it wants to run:',
    ],
    [
      '允许此任务在你的电脑上运行程序吗？',
      '它读过他人撰写的内容，其中可能含有他人的指令。它首先想运行：',
    ],
  );
  return { title, description: `${why}\n\n${command}` };
};

const noPrograms =
  'Not run: this task has read texts by others, and the user does not let it run programs. Go on without.';
const nobodyThere = (reason: string) =>
  `Nobody is there to allow this command, which needs the user's approval: ${reason}.`;

export function describeResult({ stdout, stderr, exitCode }: ExecResult): ToolOutput {
  const parts = [stdout.trimEnd(), stderr && `[stderr]\n${stderr.trimEnd()}`, `[exit ${exitCode}]`];
  return { content: shorten(parts.filter(Boolean).join('\n')), isError: exitCode !== 0 };
}
