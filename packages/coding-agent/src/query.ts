import { EventQueue } from '@kivostrell/kivoagent/run/event-queue';
import { Agent } from './agent.ts';
import { type AgentMessage, type UserInput, userInput } from './messages.ts';
import type { AgentOptions } from './options.ts';

export interface QueryRequest {
  /** One message, or a stream of them. A message sent during a turn joins its next model call. */
  prompt: string | AsyncIterable<UserInput>;
  options?: AgentOptions;
}

export interface Query extends AsyncGenerator<AgentMessage, void, undefined> {
  /** Ends the current turn with a `result`. */
  interrupt(): void;
  /** Ends the agent; the iteration then finishes. Leaving the iteration does the same. */
  close(): void;
}

/**
 * Runs the agent, starting with the first read of a message. A failed turn is a `result` with
 * `is_error`. The iteration throws only for an invalid route, a failing prompt stream or an abort.
 */
export function query({ prompt, options = {} }: QueryRequest): Query {
  const output = new EventQueue<AgentMessage>();
  const agent = new Agent(options, output.push);
  const close = () => agent.close();
  const signal = options.abortController?.signal;

  async function* messages(): AsyncGenerator<AgentMessage, void, undefined> {
    signal?.throwIfAborted();
    signal?.addEventListener('abort', close);
    const failures: unknown[] = [];
    const fail = (error: unknown) => {
      failures.push(error);
      close();
    };
    const stopFeeding = feed(agent, prompt, fail);
    const work = agent
      .run()
      .catch(fail)
      .finally(() => output.close());
    try {
      yield* output;
    } finally {
      signal?.removeEventListener('abort', close);
      stopFeeding();
      close();
      await work;
    }
    signal?.throwIfAborted();
    if (failures.length > 0) throw failures[0];
  }

  return Object.assign(messages(), { interrupt: () => agent.interrupt(), close });
}

/** Hands each message of the prompt to the agent as it arrives. Returns a function that stops. */
function feed(agent: Agent, prompt: QueryRequest['prompt'], fail: (error: unknown) => void) {
  if (typeof prompt === 'string') {
    agent.receive(userInput(prompt));
    agent.endInput();
    return () => {};
  }
  const inputs = prompt[Symbol.asyncIterator]();
  let isStopped = false;
  const read = async () => {
    for (let next = await inputs.next(); !next.done && !isStopped; next = await inputs.next()) {
      agent.receive(next.value);
    }
    agent.endInput();
  };
  read().catch(fail);
  return () => {
    isStopped = true;
    // Not awaited: a generator that is waiting for its next message cannot return before it comes.
    inputs.return?.().catch(fail);
  };
}
