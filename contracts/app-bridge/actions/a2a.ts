// Requests from an app's page to the main chat's agent.
import { z } from 'zod';
import type { ActionDefinitions } from '../action.ts';

const isSafe = [/^[\w.:-]+$/, 'contains unsupported characters'] as const;
const optionalText = z.string('must be a string');
const requiredText = z.string('is required').regex(/\S/, { error: 'is required', abort: true });
const identifier = requiredText.regex(...isSafe);
const scope = z.object({ kind: identifier, id: identifier }, 'must be an object');

export const a2aActions = {
  'a2a.sendToMain': {
    description:
      "Hands `text` (8 KB) and `contextText` (32 KB) to the main chat's agent, at most 10 times a minute. The answer reaches `kivostrell.a2a.onEvent(listener)` as `{ type: 'completion', completion: { status, text }, messageId, clientMessageId }`. A repeated `idempotencyKey` sends nothing new.",
    payload: z.object({
      text: requiredText,
      displayText: optionalText.nullish(),
      contextText: optionalText.nullish(),
      clientMessageId: optionalText.regex(...isSafe).nullish(),
      idempotencyKey: optionalText.regex(...isSafe).nullish(),
      scope: scope.nullish(),
    }),
    reply: z.object({
      messageId: z.string(),
      status: z.string(),
      channelId: z.string(),
      correlationId: z.string(),
      clientMessageId: z.string().optional(),
      displayText: z.string().optional(),
      scope: scope.optional(),
    }),
  },
  'a2a.subscribe': {
    description: "Sends this page the events of the app's requests. `a2a.onEvent` calls it.",
    payload: z.object({}),
    reply: z.object({ ok: z.literal(true) }),
  },
} satisfies ActionDefinitions;
