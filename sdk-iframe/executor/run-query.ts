// Starts a query with the outside agent's SDK where that is in use and loads, else with our agent.
import { createRequire } from 'node:module';
import { isAbsolute, join } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { AgentMessage, UserInput } from '@kivostrell/coding-agent/messages';
import { hasReadOthers, noteReads } from '../../contracts/authoring/read-others.ts';
import { DEFAULT_CLI_ID } from '../../contracts/authoring/run-request.ts';
import { messageOf } from '../../contracts/message-of.ts';
import type { ServerConfig } from '../server/config.ts';
import type { SdkOptions } from './sdk-options.ts';

export interface QueryRequest {
  cliId?: string | undefined;
  prompt: string | AsyncIterable<UserInput>;
  options: SdkOptions;
}

export interface SdkQuery extends AsyncIterableIterator<AgentMessage> {
  /** Ends the agent. An outside agent may leave a read that is already waiting unanswered. */
  close(): void;
}

type AgentChoice = Pick<ServerConfig, 'agent' | 'requireBase'>;
type StartQuery = (request: QueryRequest) => AsyncIterable<AgentMessage> & { close?(): void };

const SUPPORTED_CLI_IDS = [DEFAULT_CLI_ID];
const OUTSIDE_SDK = '@anthropic-ai/claude-agent-sdk';

/** The agent is loaded and started by the first read. */
export function runQuery(choice: AgentChoice, request: QueryRequest): SdkQuery {
  const { cliId = DEFAULT_CLI_ID, prompt, options } = request;
  if (!SUPPORTED_CLI_IDS.includes(cliId)) {
    throw new Error(`unsupported cliId: ${cliId} (supported: ${SUPPORTED_CLI_IDS.join(', ')})`);
  }
  let started: ReturnType<StartQuery> | undefined;
  let isClosed = false;

  async function* messages() {
    const startQuery = await loadAgent(choice);
    if (isClosed) return;
    const { cwd } = options;
    const holdsOthers = cwd === undefined ? undefined : () => hasReadOthers(cwd);
    started = startQuery({ prompt, options: { ...options, holdsOthers } });
    for await (const message of started) {
      if (options.cwd) noteReads(message, options.cwd);
      yield message;
    }
  }
  const iterator = messages();
  const close = () => {
    isClosed = true;
    started?.close?.();
    // Lets the agent finish its clean-up when nobody reads on.
    iterator.return().catch(() => {});
  };
  return Object.assign(iterator, { close });
}

async function loadAgent({ agent, requireBase }: AgentChoice): Promise<StartQuery> {
  if (agent === 'outside') {
    try {
      const base = isAbsolute(requireBase) ? join(requireBase, '/') : requireBase;
      return (await import(pathToFileURL(createRequire(base).resolve(OUTSIDE_SDK)).href)).query;
    } catch (error) {
      const [reason] = messageOf(error).split('\n');
      console.warn(`[chat] the agent SDK did not load, so the built-in agent runs: ${reason}`);
    }
  }
  return (await import('@kivostrell/coding-agent/query')).query;
}
