// Turns input lines into the prompt of `query`, and its messages into output lines.
import { setImmediate as nextTask } from 'node:timers/promises';
import { parseArgs } from 'node:util';
import { EventQueue } from '@kivostrell/kivoagent/run/event-queue';
import { messageOf } from '@kivostrell/node-kit/message-of';
import { isProcessAlive } from '@kivostrell/node-kit/process-tree';
import manifest from '../package.json' with { type: 'json' };
import { onJsonLines, toJsonLine } from './lines.ts';
import type { AgentInput, UserInput } from './messages.ts';
import type { AgentOptions } from './options.ts';

const help = `The KivoStrell coding agent. Reads and writes one JSON message per line.

Usage: program.ts -p --input-format stream-json --output-format stream-json [options]

  --resume <session id>       Continue a conversation
  --add-dir <folder>          Allow reading another folder; may be repeated
  --permission-mode <mode>    "plan" only reads; all others may change the working folder
  --model <name>              Used unless KIVO_AGENT_ROUTE names a model
  --include-partial-messages  Stream each answer as it is written
  --bare                      Read no user settings (always the case)
  --verbose                   Print every message (always the case)
  --help, --version
`;

const flag = { type: 'boolean' } as const;
const text = { type: 'string' } as const;
const argumentTypes = {
  print: { ...flag, short: 'p' },
  resume: text,
  bare: flag,
  'add-dir': { ...text, multiple: true },
  'input-format': text,
  'output-format': text,
  'include-partial-messages': flag,
  verbose: flag,
  'permission-mode': text,
  model: text,
  help: { ...flag, short: 'h' },
  version: flag,
} as const;

/** Returns the exit code: 1 after a failure, 2 for wrong arguments. */
export async function runProgram(args: string[]): Promise<number> {
  let values: ReturnType<typeof readArguments>;
  try {
    values = readArguments(args);
  } catch (error) {
    process.stderr.write(`${messageOf(error)}\n`);
    return 2;
  }
  if (values.help || values.version) {
    process.stdout.write(values.help ? help : `${manifest.version} (KivoStrell coding agent)\n`);
    return 0;
  }
  try {
    await serve({
      resume: values.resume,
      additionalDirectories: values['add-dir'],
      permissionMode: values['permission-mode'],
      model: values.model,
      includePartialMessages: values['include-partial-messages'],
      stderr: (warning) => process.stderr.write(warning),
    });
    return 0;
  } catch (error) {
    process.stderr.write(`${messageOf(error)}\n`);
    return 1;
  } finally {
    process.stdin.destroy();
  }
}

function readArguments(args: string[]) {
  const { values } = parseArgs({ args, options: argumentTypes });
  for (const name of ['input-format', 'output-format'] as const) {
    if ((values[name] ?? 'stream-json') !== 'stream-json') {
      throw new Error(`--${name} must be stream-json`);
    }
  }
  return values;
}

async function serve(options: AgentOptions): Promise<void> {
  const parent = process.ppid;
  const { query } = await import('./query.ts');
  const prompt = new EventQueue<UserInput>();
  const agent = query({ prompt, options });
  onJsonLines(process.stdin, (line) => {
    const input = line as AgentInput;
    if (input.type === 'user' && hasContent(input)) prompt.push(input);
    if (input.type === 'control_request' && input.request?.subtype === 'interrupt') {
      // Let a message from the same chunk reach the agent first.
      void nextTask().then(agent.interrupt);
    }
  });
  process.stdin.on('end', () => prompt.close());

  // Nobody is left to stop an agent whose parent was killed, and it would go on writing.
  process.stdout.on('error', agent.close);
  // On Windows, the parent's id stays the same when it has ended.
  const isOrphaned = () => process.ppid !== parent || !isProcessAlive(parent);
  setInterval(() => isOrphaned() && agent.close(), 1_000).unref();
  for (const signal of ['SIGTERM', 'SIGINT']) process.once(signal, agent.close);

  for await (const message of agent) process.stdout.write(toJsonLine(message));
}

const hasContent = ({ message }: UserInput) =>
  typeof message?.content === 'string' || Array.isArray(message?.content);
