// Tasks that an app hands to several coding agents.
import { z } from 'zod';
import type { ActionDefinitions } from '../action.ts';

const name = z.string().min(1).max(200);
const cli = z.enum(['claude-code', 'codex']);
const source = z.enum(['human', 'agent', 'catchup', 'system']);

const participant = z.object({
  agentId: name,
  cli,
  model: z.string().regex(/\S/, 'participant.model is required'),
  prompt: z.string().optional(),
  cwd: z.string().optional(),
  env: z.record(z.string(), z.string()).optional(),
  /** These three replace the catalog's values for a model that is called directly. */
  endpoint: z.string().optional(),
  apiKey: z.string().optional(),
  provider: z.string().optional(),
});

const participantRecord = z.object({
  agentId: name,
  cli,
  model: z.string(),
  route: z.enum(['codex-cli', 'claude-code-cli', 'desktop-direct-external']),
  threadId: z.string().nullable(),
  status: z.enum(['running', 'idle', 'failed']),
  joinedAt: z.string(),
  lastError: z.string().nullable(),
  cliSessionId: z.string().nullable(),
});

const message = z.object({
  ts: z.string(),
  from: name,
  source,
  messageKey: name,
  message: z.string(),
});
const description = z.object({ taskId: name, title: z.string(), prompt: z.string().min(1) });
const task = description.extend({
  appId: z.string(),
  channelId: z.string(),
  createdAt: z.string(),
  updatedAt: z.string(),
  participants: z.array(participantRecord),
  messages: z.array(message),
});

export type TaskParticipant = z.output<typeof participant>;
export type ParticipantRecord = z.output<typeof participantRecord>;
export type ChannelMessage = z.output<typeof message>;
export type TaskRecord = z.output<typeof task>;

/** The record is spelled out once, in the reply of `get`. */
const changed = z.object({ ok: z.literal(true), task: z.custom<TaskRecord>() });

export const agentTaskActions = {
  'agent.task.create': {
    description:
      "Starts a task with coding agents on the user's computer. Follow each participant's `threadId` with `processStream.onEvent`.",
    payload: description.extend({
      participants: z
        .array(participant)
        .max(16)
        .refine(
          (all) => new Set(all.map(({ agentId }) => agentId)).size === all.length,
          'each agentId must be unique',
        ),
    }),
    reply: changed,
  },
  'agent.task.addParticipant': {
    description: 'Adds an agent to a task. It is told the prompt and the last 24 messages.',
    payload: z.object({ taskId: name, participant }),
    reply: changed,
  },
  'agent.task.sendMessage': {
    description: 'Gives a message to every participant but its sender, once per `messageKey`.',
    payload: z.object({
      taskId: name,
      message: z.string().min(1),
      from: name.default('human'),
      source: source.default('human'),
      messageKey: name.optional(),
    }),
    reply: changed.extend({ deliveredTo: z.array(z.string()) }),
  },
  'agent.task.get': {
    description: "Returns one of the app's tasks.",
    payload: z.object({ taskId: name }),
    reply: z.object({ task }),
  },
} satisfies ActionDefinitions;
