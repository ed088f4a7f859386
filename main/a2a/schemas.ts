import { z } from 'zod';
import type { A2ACompletion, A2AEvent, A2AMessageEnvelope } from '../../contracts/a2a/records.ts';

const id = z.string().min(1);
const participant = z.object({
  kind: z.enum(['main', 'app']),
  appId: z.string().optional(),
  displayName: z.string(),
});

export const A2AMessageEnvelopeSchema: z.ZodType<A2AMessageEnvelope> = z.object({
  id,
  correlationId: id,
  channelId: id,
  parentMessageId: id.optional(),
  from: participant,
  to: participant,
  text: z.string(),
  priority: z.string(),
  createdAt: z.number(),
  idempotencyKey: id,
  context: z
    .object({
      kind: z.literal('conversation'),
      mainAgentId: z.string().optional(),
      appId: z.string().optional(),
      sessionId: z.string().optional(),
      files: z
        .array(z.object({ path: z.string(), originalName: z.string().optional() }))
        .optional(),
    })
    .optional(),
});

export const A2ACompletionSchema: z.ZodType<A2ACompletion> = z.object({
  messageId: id,
  correlationId: id,
  channelId: id,
  from: participant,
  to: participant,
  status: z.enum(['completed', 'failed']),
  text: z.string(),
  createdAt: z.number(),
});

const journalLine = z.discriminatedUnion('type', [
  z.object({ type: z.literal('message'), envelope: A2AMessageEnvelopeSchema }),
  z.object({ type: z.literal('status'), messageId: id, status: z.string() }),
  z.object({ type: z.enum(['delivery_ack', 'claim_ack']), ack: z.object({ messageId: id }) }),
  z.object({ type: z.literal('completion'), completion: A2ACompletionSchema }),
]);

export const isA2AEvent = (value: unknown): value is A2AEvent =>
  journalLine.safeParse(value).success;
