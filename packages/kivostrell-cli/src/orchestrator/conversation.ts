import type { AgentMessage, ResultMessage } from '@kivostrell/coding-agent/messages';
import { CliError } from '../cli-error.ts';
import type { Content, RunningAgent } from './agent.ts';

/** Keeps track of which messages the agent has answered, so that no interjection is lost. */
export class Conversation {
  /** All of them have been answered whenever `isSettled` holds. */
  interjections = 0;
  lastAnswer = '';
  readonly #agent: RunningAgent;
  readonly #onMessage: (message: AgentMessage) => void;
  /** Interjections that wait for the running turn to end. */
  readonly #held: string[] = [];
  #unanswered = 0;

  constructor(agent: RunningAgent, onMessage: (message: AgentMessage) => void) {
    this.#agent = agent;
    this.#onMessage = onMessage;
  }

  get isSettled(): boolean {
    return this.#unanswered === 0 && this.#held.length === 0;
  }

  say(content: Content): void {
    this.#unanswered++;
    this.#agent.send(content);
  }

  interject(text: string): void {
    this.interjections++;
    if (this.#agent.countsInputs) this.say(text);
    else this.#held.push(text);
  }

  /** Resolves when everything that was said has been answered. Throws if a turn fails. */
  async settle(): Promise<void> {
    while (!this.isSettled) {
      if (this.#unanswered === 0) this.say(this.#held.splice(0).join('\n\n'));
      const {
        is_error,
        errors = [],
        result = '',
        subtype,
        num_inputs = 1,
        error_code: modelError,
      } = await this.#readTurn();
      if (is_error) {
        throw new CliError('E_AGENT', result || errors.join('; ') || subtype, { modelError });
      }
      this.#unanswered -= num_inputs;
      this.lastAnswer = result;
    }
  }

  async #readTurn(): Promise<ResultMessage> {
    for (;;) {
      const { done, value: message } = await this.#agent.messages.next();
      if (done) throw new CliError('E_AGENT', 'the agent ended early');
      this.#onMessage(message);
      if (message.type === 'result') return message;
    }
  }
}
