// Starts the agent that the launcher chose: the built-in one in this process, or an outside one.
import { dirname } from 'node:path';
import { type AgentMessage, type UserInput, userInput } from '@kivostrell/coding-agent/messages';
import type { AgentOptions } from '@kivostrell/coding-agent/options';
import { EventQueue } from '@kivostrell/kivoagent/run/event-queue';
import { endAllTrees } from '@kivostrell/node-kit/process-tree';
import { hasReadOthers } from '../../../../contracts/authoring/read-others.ts';
import { CliError } from '../cli-error.ts';
import { entryScript } from '../skill.ts';
import type { WorkflowRun } from '../workflow/run.ts';
import type { Task } from './prompts.ts';

export type Content = UserInput['message']['content'];

export interface RunningAgent {
  /** Ends only if the agent dies. */
  messages: AsyncIterator<AgentMessage>;
  /** Whether a result says how many messages its turn took, so that one may be sent mid-turn. */
  countsInputs: boolean;
  /** Whether it can change no file before it has called `BeginChanges`. */
  beginsClosed: boolean;
  send(content: Content): void;
  stop(): Promise<unknown>;
}

const MAX_MODEL_ROUNDS = 100;

export function startAgent(run: WorkflowRun, { kind, sources }: Task): Promise<RunningAgent> {
  const env: NodeJS.ProcessEnv = {
    ...process.env,
    KIVOSTRELL_NODE: process.execPath,
    KIVOSTRELL_CLI: entryScript,
    KIVOSTRELL_TARGET_APP_ID: run.appId,
    KIVOSTRELL_AUTHORING_RUN_ID: run.runId,
  };
  const local = sources.filter((source) => 'path' in source);
  if (env.KIVO_AGENT !== 'outside') {
    const additionalDirectories = local.map(({ path }) => path);
    // Only an edit's message may be no order.
    return startBuiltIn({
      cwd: run.dir,
      env,
      additionalDirectories,
      holdsOthers: () => hasReadOthers(run.dir),
      beginsClosed: kind === 'edit',
    });
  }
  const folders = local.map(({ kind, path }) => (kind === 'file' ? dirname(path) : path));
  return startOutside(run.dir, env, folders);
}

async function startBuiltIn(options: AgentOptions & { beginsClosed: boolean }) {
  const { query } = await import('@kivostrell/coding-agent/query');
  const inputs = new EventQueue<UserInput>();
  const messages = query({
    prompt: inputs,
    options: {
      ...options,
      maxTurns: MAX_MODEL_ROUNDS,
      includePartialMessages: true,
      stderr: (text) => process.stderr.write(`${text.trimEnd()}\n`),
    },
  });
  return {
    messages,
    countsInputs: true,
    beginsClosed: options.beginsClosed,
    send: (content: Content) => inputs.push(userInput(content)),
    stop() {
      inputs.close();
      return messages.return();
    },
  };
}

async function startOutside(cwd: string, env: NodeJS.ProcessEnv, additionalDirectories: string[]) {
  const executable = env.KIVO_CLAUDE_CODE_EXECUTABLE;
  if (!executable) {
    throw new CliError(
      'E_AGENT',
      'KIVO_AGENT is "outside", but KIVO_CLAUDE_CODE_EXECUTABLE is not set.',
    );
  }
  const { startAgentProcess } = await import('@kivostrell/coding-agent/client');
  const isBare = Boolean(env.ANTHROPIC_API_KEY || env.ANTHROPIC_AUTH_TOKEN);
  const agent = startAgentProcess({ executable, cwd, env, additionalDirectories, isBare });
  // The agent has a process group of its own, which signals to this process don't reach.
  process.once('exit', endAllTrees);

  async function* messages() {
    yield* agent;
    const { code, startError, stderr } = await agent.exited;
    const reason = startError?.message ?? `exit code ${code}. ${stderr.slice(-1000)}`;
    throw new CliError('E_AGENT', `the agent ended early: ${reason}`);
  }
  return {
    messages: messages(),
    countsInputs: false,
    beginsClosed: false,
    // A write fails only when the process is gone, which the messages then report.
    send: (content: Content) => void agent.send(withoutHints(content)).catch(() => {}),
    stop() {
      agent.stop();
      return agent.exited;
    },
  };
}

/** An outside agent may pass unknown fields on to its provider, which refuses them. */
const withoutHints = (content: Content): Content =>
  typeof content === 'string'
    ? content
    : content.map((block) =>
        block.type === 'text' ? { type: block.type, text: block.text } : block,
      );
