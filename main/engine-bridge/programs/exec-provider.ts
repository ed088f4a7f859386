// Runs one program for the agent, without a shell. Permissions depend on the calling run: a chat
// run is treated as if the user had typed the command, while work on apps has an allowlist.
import type { ExecProvider, ExecResult } from '@kivostrell/kivoagent';
import { commandBasename } from '@kivostrell/kivoagent/tools/command-rules/command-kinds';
import { programsForApps } from '@kivostrell/kivoagent/tools/command-rules/command-policy';
import { replaceInvisible } from '@kivostrell/node-kit/invisible-text';
import { endTree, startTree } from '@kivostrell/node-kit/process-tree';
import { withoutModelKeys } from '../../../contracts/engine/model-keys.ts';
import { messageOf } from '../../../contracts/message-of.ts';
import { getMainWindow } from '../../core/main-window.ts';
import { runOpContext } from '../runs/run-scope.ts';
import { acquireNamedApps } from './acquire-apps.ts';
import { requestCommandApprovalFromRenderer } from './command-approval.ts';
import {
  blockedArgumentRule,
  hasChatHardDeny,
  utf8Variables,
  withoutDangerousVariables,
} from './exec-rules.ts';

const defaultTimeoutMs = 30_000;
const maxOutputBytes = 10 * 1024 * 1024;
const maxDisplayLength = 500;

export function createExecProvider(): ExecProvider {
  /** Extended by every program that the user allows for the session. */
  const allowedCommands = new Set(programsForApps);
  const isAllowed = (command: string) => isChat() || allowedCommands.has(commandBasename(command));
  /** Runs whose question nobody has answered. They ask no more: the user is away, and each takes a minute. */
  const unansweredRuns = new WeakSet<object>();

  return {
    isAllowed,
    async exec(command, args, { timeout, cwd, env } = {}) {
      const program = commandBasename(command);
      const rule = blockedArgumentRule(program, args);
      if (rule) return refusal(`Blocked argument for ${program}: matches ${rule}`);
      const denied = isChat() && hasChatHardDeny(program, args);
      if (denied) return refusal(`Blocked catastrophic command: ${denied}`);
      if (!isAllowed(command)) {
        if (!getMainWindow()) {
          return refusal('Cannot request command approval: main window unavailable');
        }
        const run = runOpContext.getStore();
        const isAway = run !== undefined && unansweredRuns.has(run);
        const question = { displayLine: displayLine(command, args) };
        const decision = isAway
          ? undefined
          : await requestCommandApprovalFromRenderer(question, run?.work?.signal);
        if (decision === 'deny') return { ...refusal('Command denied by user'), isDenied: true };
        if (!decision) {
          if (run) unansweredRuns.add(run);
          return refusal(
            `Nobody is there to allow ${program}, which needs the user's approval. Go on without it.`,
          );
        }
        if (decision === 'session') allowedCommands.add(program);
      }
      const all = { ...utf8Variables, ...withoutModelKeys(process.env), ...env };
      const spawnOptions = { cwd, env: isChat() ? withoutDangerousVariables(all) : all };
      await acquireNamedApps([program, ...args].map(quote).join(' '), cwd);
      // `spawn` throws instead of emitting "error" for some input: a NUL byte, a file as `cwd`.
      return runProgram(command, args, spawnOptions, timeout || defaultTimeoutMs).catch((error) =>
        refusal(messageOf(error)),
      );
    },
  };
}

const isChat = () => runOpContext.getStore()?.op === 'chat';

const quote = (word: string) => (/^[\w./:=-]+$/.test(word) ? word : `'${word}'`);

const refusal = (stderr: string): ExecResult => ({
  stdout: '',
  stderr,
  exitCode: 1,
  isRefused: true,
});

/**
 * Formats a command for the approval prompt: a line break in an argument must not hide the rest.
 */
function displayLine(command: string, args: readonly string[]): string {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: these are what it replaces
  const shown = args.map((arg) => arg.replace(/[\0-\x1f\x7f]/g, '\ufffd'));
  const line = replaceInvisible([command, ...shown].join(' '));
  return line.length > maxDisplayLength ? `${line.slice(0, maxDisplayLength)}… [truncated]` : line;
}

function runProgram(
  command: string,
  args: readonly string[],
  spawnOptions: { cwd: string | undefined; env: NodeJS.ProcessEnv },
  timeoutMs: number,
): Promise<ExecResult> {
  return new Promise((resolve) => {
    const child = startTree(command, args, spawnOptions);
    runOpContext.getStore()?.work?.hold(child);
    const output = { stdout: [] as Buffer[], stderr: [] as Buffer[] };
    const settle = (exitCode: number, problem = '') => {
      clearTimeout(timer);
      resolve({
        stdout: Buffer.concat(output.stdout).toString(),
        stderr: Buffer.concat(output.stderr).toString() + problem,
        exitCode,
      });
    };
    // Resolve at once instead of waiting for a program that ignores the termination signal.
    const stop = (reason: string) => {
      endTree(child);
      settle(1, `\n[ended: ${reason}]`);
    };
    const timer = setTimeout(() => stop(`not done after ${timeoutMs / 1000} s`), timeoutMs);
    for (const name of ['stdout', 'stderr'] as const) {
      let bytes = 0;
      child[name].on('data', (piece: Buffer) => {
        const room = maxOutputBytes - bytes;
        bytes += piece.length;
        if (room > 0) output[name].push(piece.subarray(0, room));
        if (room >= 0 && bytes > maxOutputBytes) stop('too much output');
      });
    }
    child.stdin.end();
    child.on('error', (error) => settle(1, error.message));
    child.on('close', (code) => settle(code ?? 1));
  });
}
