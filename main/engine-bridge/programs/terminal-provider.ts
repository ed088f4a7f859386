// Runs command lines in the platform's shell, in the foreground or in the background. The engine
// has already applied its command policy to them.
import type { ChildProcessWithoutNullStreams } from 'node:child_process';
import type { ProcessStatus, ShellProfile, TerminalProvider } from '@kivostrell/kivoagent';
import { endTree, guardTree, killProcessTree, startTree } from '@kivostrell/node-kit/process-tree';
import { withoutModelKeys } from '../../../contracts/engine/model-keys.ts';
import { runOpContext } from '../runs/run-scope.ts';
import { acquireNamedApps } from './acquire-apps.ts';
import { utf8Variables, withoutDangerousVariables } from './exec-rules.ts';
import { OutputLog } from './output-log.ts';

const defaultTimeoutMs = 30_000;
const timeoutExitCode = 124;
const finishedTtlMs = 10 * 60_000;
const maxProcesses = 500;

interface TrackedProcess {
  command: string;
  status: ProcessStatus;
  startedAt: number;
  stdout: OutputLog;
  stderr: OutputLog;
  pid: number;
  /** Set once the process has ended. */
  exitCode?: number;
  /** Gone once the process has ended. */
  child?: ChildProcessWithoutNullStreams;
}

/** `getShellProfile` is called for each command, since the user may install another shell. */
export function createTerminalProvider(
  getShellProfile: () => ShellProfile | undefined,
): TerminalProvider {
  const processes = new Map<string, TrackedProcess>();
  let count = 0;

  const start = (commandLine: string, workdir: string | undefined) => {
    const isChat = runOpContext.getStore()?.op === 'chat';
    const own = withoutModelKeys(isChat ? withoutDangerousVariables(process.env) : process.env);
    const { program, args } = buildShellInvocation(getShellProfile(), commandLine);
    const child = startTree(program, args, { cwd: workdir, env: { ...utf8Variables, ...own } });
    const stdout = new OutputLog();
    const stderr = new OutputLog();
    child.stdout.on('data', (bytes: Buffer) => stdout.append(bytes));
    child.stderr.on('data', (bytes: Buffer) => stderr.append(bytes));
    return { child, stdout, stderr };
  };

  return {
    async execute(commandLine, { timeout = defaultTimeoutMs, workdir } = {}) {
      await acquireNamedApps(commandLine, workdir);
      const startedAt = Date.now();
      const { child, stdout, stderr } = start(commandLine, workdir);
      runOpContext.getStore()?.work?.hold(child);
      return new Promise((resolve) => {
        const settle = (exitCode: number, errors: string) => {
          clearTimeout(timer);
          const durationMs = Date.now() - startedAt;
          resolve({ stdout: stdout.text, stderr: errors, exitCode, durationMs });
        };
        const timer = setTimeout(() => {
          killProcessTree(child, true);
          settle(timeoutExitCode, `${stderr.text}\n[timeout]`);
        }, timeout);
        child.on('close', (code) => settle(code ?? 1, stderr.text));
        child.on('error', (error) => settle(1, error.message));
      });
    },

    async spawn(commandLine, { workdir } = {}) {
      await acquireNamedApps(commandLine, workdir);
      makeRoom(processes);
      count += 1;
      const sessionId = `term-${Date.now()}-${count}`;
      const { child, stdout, stderr } = start(commandLine, workdir);
      guardTree(child);
      const tracked: TrackedProcess = {
        command: commandLine,
        status: 'running',
        startedAt: Date.now(),
        pid: child.pid ?? -1,
        stdout,
        stderr,
        child,
      };
      processes.set(sessionId, tracked);
      const end = (exitCode: number) => {
        tracked.status = 'exited';
        tracked.exitCode = exitCode;
        delete tracked.child;
        setTimeout(() => processes.delete(sessionId), finishedTtlMs).unref();
      };
      child.on('close', (code) => end(code ?? 1));
      child.on('error', () => end(1));
      return { sessionId, pid: tracked.pid };
    },

    readLog(sessionId, { offset = 0, limit } = {}) {
      const tracked = processes.get(sessionId);
      if (!tracked) return { output: '', totalLines: 0 };
      const errors = tracked.stderr.text;
      const lines = (tracked.stdout.text + (errors && `\n[stderr]\n${errors}`)).split('\n');
      const output = lines.slice(offset, limit ? offset + limit : undefined).join('\n');
      return { output, totalLines: lines.length };
    },

    poll(sessionId) {
      const tracked = processes.get(sessionId);
      if (!tracked) return { status: 'unknown', newOutput: '' };
      const { status, exitCode } = tracked;
      const newOutput = tracked.stdout.takeNew() + tracked.stderr.takeNew();
      return { status, newOutput, ...(exitCode !== undefined && { exitCode }) };
    },

    kill(sessionId) {
      const tracked = processes.get(sessionId);
      if (!tracked?.child) return;
      tracked.status = 'killed';
      endTree(tracked.child);
    },

    writeStdin(sessionId, data) {
      const child = processes.get(sessionId)?.child;
      if (!child?.stdin.writable) throw new Error(`No stdin for session ${sessionId}`);
      child.stdin.write(data);
    },

    async listProcesses() {
      return [...processes].map(([sessionId, { command, status, exitCode, pid, startedAt }]) => ({
        sessionId,
        command,
        status,
        ...(exitCode !== undefined && { exitCode }),
        pid,
        startedAt,
      }));
    },
  };
}

/** PowerShell and what it starts print in the system's code page otherwise. There may be no console. */
const printUtf8 =
  'try { [Console]::OutputEncoding = New-Object Text.UTF8Encoding $false } catch {}; ';

export function buildShellInvocation(
  profile: ShellProfile | undefined,
  commandLine: string,
): { program: string; args: string[] } {
  const program = profile?.program || 'bash';
  switch (profile?.kind) {
    case 'pwsh':
    case 'powershell':
      return {
        program,
        args: ['-NoProfile', '-NonInteractive', '-Command', printUtf8 + commandLine],
      };
    case 'cmd':
      return { program, args: ['/c', commandLine] };
    case 'wsl':
      return { program, args: ['-e', 'bash', '-c', commandLine] };
    default:
      return { program, args: ['-c', commandLine] };
  }
}

/** Evicts finished processes, oldest first, to make room for new ones. */
function makeRoom(processes: Map<string, TrackedProcess>): void {
  for (const [sessionId, { status }] of processes) {
    if (processes.size < maxProcesses) return;
    if (status !== 'running') processes.delete(sessionId);
  }
  if (processes.size >= maxProcesses) {
    throw new Error(
      `Terminal session limit reached (max ${maxProcesses} concurrent). Kill some running sessions first.`,
    );
  }
}
