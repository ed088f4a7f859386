// The desktop's agent: a turn now, runs on a schedule, and its memory.
import { z } from 'zod';
import type { ActionDefinitions } from '../action.ts';

const ok = z.object({ ok: z.literal(true) });
const refusal = z.object({ ok: z.literal(false), error: z.string() });
const jobReply = z.union([ok.extend({ scheduleId: z.string() }), refusal]);
const fingerprint = z.object({
  tool_name: z.string(),
  schema_hash: z.string(),
  side_effect_tag: z.string(),
});

export const agentActions = {
  'kivoagent.chat': {
    description:
      "Runs one turn of the desktop's agent, at most 30 a minute. `appData` beyond 20 KB is dropped.",
    payload: z.object({
      message: z.string().min(1),
      systemContext: z.string().optional(),
      appData: z.unknown().optional(),
      chainId: z.string().optional(),
    }),
    reply: z.object({
      text: z.string(),
      usage: z.object({ inputTokens: z.number(), outputTokens: z.number() }).optional(),
    }),
    needs: ['kivoagent_invoke'],
    allowsLegacy: true,
  },
  'kivoagent.notify': {
    description:
      "Tells the agent of an event, which it sees in the user's next chat about this app.",
    payload: z.object({ type: z.string().min(1), data: z.unknown().optional() }),
    reply: z.union([ok.extend({ eventId: z.string() }), refusal]),
  },
  'kivoagent:memory-agent:query': {
    description:
      "Reads the agent's memory: one flat SELECT over one table, such as `l2_facts`, with a LIMIT of at most 200.",
    payload: z.object({ sql: z.string().max(10_000) }),
    reply: ok.extend({ rows: z.array(z.unknown()) }),
  },
  'kivoagent:agent:schedule': {
    description:
      "Has the agent work on `prompt` later, by a five-field `cron` or once at `fireAt` (ISO 8601 with a zone). `responseMode` must be 'kivoapp_push'. The user is asked once. Each result, `{ scheduleId, status, text, error }`, reaches `kivostrell.onEvent('kivoapp_push', listener)`; a closed app is loaded unseen for it. Give an `idempotencyKey`, or every call adds a schedule.",
    payload: z.object({
      prompt: z.string(),
      responseMode: z.string(),
      cron: z.string().optional(),
      fireAt: z.string().optional(),
      idempotencyKey: z.string().optional(),
      context: z.unknown().optional(),
      preauth: z.array(fingerprint).optional(),
    }),
    reply: jobReply,
    needs: ['agent_push'],
  },
  'kivoagent:agent:unschedule': {
    description: "Removes one of the app's schedules.",
    payload: z.object({ scheduleId: z.string() }),
    reply: jobReply,
  },
  'kivoagent:agent:preauthorize': {
    description:
      "Asks the user to let scheduled runs call one of the app's own tools that write or execute. Pass the fingerprint in a schedule's `preauth`.",
    payload: z.object({ toolName: z.string().min(1) }),
    reply: z.union([ok.extend({ fingerprint }), refusal]),
    needs: ['agent_push'],
  },
  'kivoagent:domain-seed:upsert': {
    description:
      "Teaches the agent the app's vocabulary and workflows, in at most 64 KB of text. `path` is refused.",
    payload: z.object({
      inline: z.string().optional(),
      force: z.unknown().optional(),
      path: z.unknown().optional(),
    }),
    reply: z.union([ok.extend({ topicsIngested: z.number() }), refusal]),
  },
} satisfies ActionDefinitions;
