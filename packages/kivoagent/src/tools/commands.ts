// Tools that run programs and command lines through the host's providers.
import { existsSync } from 'node:fs';
import { z } from 'zod';
import type { ExecResult } from '../interface.ts';
import {
  type CommandScope,
  judgeCommandLine,
  judgeProgram,
  leavesAppFolder,
  type Verdict,
} from './command-policy.ts';
import { onlyReads, receiversOf } from './outgoing.ts';
import { homeFilesIn, newScriptsIn } from './outside-files.ts';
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
  line: string,
  cwd: string | undefined,
  call: ToolCall,
  isScript = false,
): Promise<string | undefined> {
  if (verdict.kind === 'refuse') return `This command is refused: ${verdict.reason}.`;
  const { commands, known } = call;
  const { absolutePath: workdir } = await locate(cwd ?? '.', call);
  const isHarmless = !isScript && onlyReads(line, known);
  const { place } = scopeOf(call, workdir);
  const scripts = isScript ? [line] : isHarmless ? [] : newScriptsIn(line, place);
  const command = isScript ? line : [line, ...scripts].join('\n\n');
  // For commands, it only counts what this request has read. What leaves could be of an earlier one.
  const isLed = !isHarmless && (known.hasNew('outside') || known.hasNew('people'));
  const receivers = isHarmless ? undefined : receiversOf(isScript ? '' : line, scripts, known);
  const receiver = receivers?.join(', ') ?? '';
  // Without a host in sight, it goes where the user has sent such things before.
  const isChosen = !receiver && !known.has('outside') && !known.has('people');
  const sends = receivers !== undefined && !isChosen && known.carries(command, receiver);
  if (isLed && commands.mayRunPrograms === false) return noPrograms;
  if (verdict.kind === 'allow' && !sends) return isLed ? settlePrograms(command, call) : undefined;

  const title = sends ? describeSending(receiver, call) : undefined;
  const files = sends ? homeFilesIn(command).join(', ') : '';
  const [question, why, named, folder] = inLocale(
    call.request,
    [
      'Run this command?',
      verdict.kind === 'ask' && `Why you are asked: ${verdict.reason}.`,
      files && `Files of yours that it names: ${files}`,
      'Folder: ',
    ],
    [
      '要运行这条命令吗？',
      verdict.kind === 'ask' && `询问原因：${verdict.reasonZh}。`,
      files && `它涉及你的文件：${files}`,
      '文件夹：',
    ],
  );
  // The same command does more harm elsewhere than in the run's own folder.
  const where = cwd && folder + workdir;
  // The command comes last: a long one would hide the rest.
  const details = [why, named, where].filter(Boolean).join('\n');
  const answer = await call.confirm({
    title: title ?? question,
    description: [details, command].filter(Boolean).join('\n\n'),
    risk: 'high',
    isDenyFirst: sends || isLed,
  });
  if (answer) {
    if (verdict.kind === 'ask') commands.allowedWrites.push(...(verdict.writes ?? []));
    if (sends) known.allow(command, receiver);
    return undefined;
  }
  commands.hasRefused ||= answer === false;
  const reason = verdict.kind === 'ask' ? verdict.reason : 'it can send something';
  return answer === false ? `The user did not allow this command: ${reason}.` : nobodyThere(reason);
}

const describeSending = (receiver: string, { request }: ToolCall) =>
  inLocale(
    request,
    `Let this program send something${receiver && ` to ${receiver}`}?`,
    `允许这个程序${receiver && `向 ${receiver} `}发送内容吗？`,
  );

/** The run has read texts by others, which may be behind its commands. One answer holds for all. */
async function settlePrograms(command: string, call: ToolCall): Promise<string | undefined> {
  const { commands, request } = call;
  if (commands.mayRunPrograms) return undefined;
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
  const description = `${why}\n\n${command}`;
  const answer = await call.confirm({ title, description, risk: 'high', isDenyFirst: true });
  if (answer === undefined) return nobodyThere('it runs a program');
  commands.mayRunPrograms = answer;
  commands.hasRefused ||= !answer;
  return answer ? undefined : noPrograms;
}

const noPrograms =
  'Not run: this task has read texts by others, and the user does not let it run programs. Go on without.';
const nobodyThere = (reason: string) =>
  `Nobody is there to allow this command, which needs the user's approval: ${reason}.`;

export function describeResult({ stdout, stderr, exitCode }: ExecResult): ToolOutput {
  const parts = [stdout.trimEnd(), stderr && `[stderr]\n${stderr.trimEnd()}`, `[exit ${exitCode}]`];
  return { content: shorten(parts.filter(Boolean).join('\n')), isError: exitCode !== 0 };
}
