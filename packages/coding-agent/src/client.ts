// The client of the line protocol: drives an agent program, the built-in one or an outside one.
import { fileURLToPath } from 'node:url';
import { EventQueue } from '@kivostrell/kivoagent/run/event-queue';
import { endTree, startTree } from '@kivostrell/node-kit/process-tree';
import { onJsonLines, toJsonLine } from './lines.ts';
import { type AgentInput, type AgentMessage, type UserInput, userInput } from './messages.ts';

export const builtInProgram = fileURLToPath(new URL('./program.ts', import.meta.url));

export interface AgentProcessOptions {
  /** Defaults to the built-in agent. A script file is run with this Node. */
  executable?: string | undefined;
  cwd: string;
  env: NodeJS.ProcessEnv;
  resume?: string | undefined;
  /** Asks an outside agent to ignore the user's own settings and login. */
  isBare?: boolean | undefined;
  additionalDirectories?: string[] | undefined;
  /** Defaults to `bypassPermissions`. */
  permissionMode?: string | undefined;
  model?: string | undefined;
}

export interface AgentExit {
  /** Null if a signal ended the process, or if it never started. */
  code: number | null;
  startError?: Error;
  /** The end of the error output. */
  stderr: string;
}

/** Iterate it for the agent's messages; the iteration ends when the process has exited. */
export interface AgentProcess extends AsyncIterable<AgentMessage> {
  readonly pid: number | undefined;
  readonly isRunning: boolean;
  /** Never rejects. */
  readonly exited: Promise<AgentExit>;
  /** Starts a turn, or joins the running one. Rejects if the line cannot be written. */
  send(content: UserInput['message']['content']): Promise<void>;
  interrupt(): void;
  /** The agent exits once it has answered everything that was sent. */
  endInput(): void;
  /** Ends the process and its descendants. */
  stop(): void;
}

const maxStderrLength = 16_000;

export function startAgentProcess(options: AgentProcessOptions): AgentProcess {
  const { executable = builtInProgram, cwd, env } = options;
  const isScript = /\.[cm]?[jt]s$/i.test(executable);
  const child = startTree(
    isScript ? process.execPath : executable,
    [...(isScript ? [executable] : []), ...agentArguments(options)],
    { cwd, env },
  );
  const messages = new EventQueue<AgentMessage>();
  onJsonLines(child.stdout, (message) => messages.push(message as AgentMessage));

  let stderr = '';
  child.stderr.setEncoding('utf8').on('data', (text: string) => {
    stderr = (stderr + text).slice(-maxStderrLength);
  });
  const exited = new Promise<AgentExit>((resolve) => {
    child.on('error', (startError) => resolve({ code: null, startError, stderr }));
    child.on('close', (code) => resolve({ code, stderr }));
  }).finally(() => messages.close());

  const write = (input: AgentInput) =>
    new Promise<void>((resolve, reject) => {
      child.stdin.write(toJsonLine(input), (error) => (error ? reject(error) : resolve()));
    });

  return {
    pid: child.pid,
    get isRunning() {
      return child.pid !== undefined && child.exitCode === null && child.signalCode === null;
    },
    exited,
    send: (content) => write(userInput(content)),
    interrupt() {
      const request_id = `stop_${Date.now().toString(36)}`;
      // A process that cannot be written to has no turn left to interrupt.
      write({ type: 'control_request', request_id, request: { subtype: 'interrupt' } }).catch(
        () => {},
      );
    },
    endInput: () => void child.stdin.end(),
    stop: () => endTree(child),
    [Symbol.asyncIterator]: () => messages[Symbol.asyncIterator](),
  };
}

function agentArguments(options: AgentProcessOptions): string[] {
  const { resume, isBare, additionalDirectories = [], permissionMode, model } = options;
  return [
    '-p',
    ...(resume ? ['--resume', resume] : []),
    ...(isBare ? ['--bare'] : []),
    ...additionalDirectories.flatMap((dir) => ['--add-dir', dir]),
    ...['--input-format', 'stream-json', '--output-format', 'stream-json'],
    ...['--include-partial-messages', '--verbose'],
    ...['--permission-mode', permissionMode ?? 'bypassPermissions'],
    ...(model ? ['--model', model] : []),
  ];
}
