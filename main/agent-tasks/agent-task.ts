// Work that an app hands to several agents, which share one message channel.
import { randomUUID } from 'node:crypto';
import type {
  ChannelMessage,
  TaskParticipant,
  TaskRecord,
} from '../../contracts/app-bridge/actions/agent-tasks.ts';
import { BridgeError } from '../../contracts/app-bridge/errors.ts';
import {
  formatAgentTaskCatchup,
  formatAgentTaskChannelMessage,
  formatAgentTaskPrompt,
  type TaskHeading,
} from './framing.ts';
import { Participant, type StartThread } from './participant.ts';

type Description = Pick<TaskRecord, 'appId' | 'taskId' | 'title' | 'prompt'>;

export class AgentTask {
  readonly #description: Description;
  readonly #heading: TaskHeading;
  readonly #createdAt = now();
  #updatedAt = this.#createdAt;
  readonly #participants = new Map<string, Participant>();
  readonly #messages: ChannelMessage[] = [];

  constructor(description: Description) {
    const { taskId, title } = description;
    this.#description = description;
    this.#heading = { taskId, taskTitle: title, channelId: `task-${randomUUID()}` };
  }

  async start(participants: readonly TaskParticipant[], startThread: StartThread): Promise<void> {
    const { prompt } = this.#description;
    await Promise.all(
      participants.map((one) => this.#join(one, one.prompt || prompt, startThread)),
    );
  }

  async addParticipant(input: TaskParticipant, startThread: StartThread): Promise<void> {
    if (this.#participants.has(input.agentId)) {
      throw new BridgeError('INVALID_ARGS', `"${input.agentId}" already takes part in the task`);
    }
    const catchup = formatAgentTaskCatchup(this.#description.prompt, this.#messages);
    await this.#join(input, [catchup, input.prompt].filter(Boolean).join('\n\n'), startThread);
  }

  /** Returns who receives it: everybody but its sender, and nobody if its key was used before. */
  async sendMessage(sent: Omit<ChannelMessage, 'ts'>, startThread: StartThread): Promise<string[]> {
    if (this.#messages.some(({ messageKey }) => messageKey === sent.messageKey)) return [];
    this.#updatedAt = now();
    this.#messages.push({ ...sent, ts: this.#updatedAt });
    const recipients = [...this.#participants].filter(([agentId]) => agentId !== sent.from);
    const turns = recipients.map(([to, participant]) =>
      participant.takeTurn(
        formatAgentTaskChannelMessage({ ...this.#heading, ...sent, to }),
        startThread,
      ),
    );
    await Promise.all(turns);
    return recipients.map(([agentId]) => agentId);
  }

  serialize(): TaskRecord {
    return {
      ...this.#description,
      channelId: this.#heading.channelId,
      createdAt: this.#createdAt,
      updatedAt: this.#updatedAt,
      participants: [...this.#participants.values()].map((one) => one.serialize()),
      messages: [...this.#messages],
    };
  }

  #join(input: TaskParticipant, prompt: string, startThread: StartThread): Promise<void> {
    const { agentId } = input;
    const participant = new Participant(input);
    this.#participants.set(agentId, participant);
    this.#updatedAt = now();
    const { appId } = this.#description;
    const firstTurn = formatAgentTaskPrompt({ ...this.#heading, appId, agentId, prompt });
    return participant.takeTurn(firstTurn, startThread);
  }
}

const now = () => new Date().toISOString();
