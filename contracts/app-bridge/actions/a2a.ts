// Requests from an app's page to the main chat's agent.
import { z } from 'zod';
import type { ActionDefinitions } from '../action.ts';

const identifier = z.string().regex(/^[\w.:-]+$/, 'contains unsupported characters');
const scope = z.object({ kind: identifier, id: identifier });

export const a2aActions = {
  'a2a.sendToMain': {
    description:
      "Hands `text` (8 KB) and `contextText` (32 KB) to the main chat's agent, at most 10 times a minute. The answer reaches `kivostrell.a2a.onEvent(listener)` as `{ type: 'completion', completion: { status, text }, messageId, clientMessageId }`. A repeated `idempotencyKey` sends nothing new.",
    payload: z.object({
      text: z.string().regex(/\S/, 'is required'),
      displayText: z.string().nullish(),
      contextText: z.string().nullish(),
      clientMessageId: identifier.nullish(),
      idempotencyKey: identifier.nullish(),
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
