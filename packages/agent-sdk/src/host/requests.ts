// The host's methods and their parameters, which may come from an untrusted page.
import { imageTypes } from '@kivostrell/kivoagent/images';
import { z } from 'zod';

const sessionId = z.string();

const imageBlock = z.object({
  type: z.literal('image'),
  source: z.object({
    type: z.literal('base64'),
    mediaType: z.enum(imageTypes),
    data: z.string(),
  }),
});

const toolDefinition = z.object({
  name: z.string().regex(/^[\w-]{1,64}$/),
  description: z.string().default(''),
  inputSchema: z.record(z.string(), z.unknown()).default({ properties: {} }),
});

const sendParams = z.object({
  sessionId,
  message: z.string(),
  /** A send with an id that the session knows starts nothing, so it is safe to repeat. */
  runId: z.string().min(1).max(200).optional(),
  /** What the transcript shows in place of the message. */
  displayMessage: z.string().optional(),
  attachments: z.array(imageBlock).max(10).default([]),
  /** Files and folders that the agent may read. Only the shell may name any. */
  attachedPaths: z.array(z.string()).default([]),
  /** The parts of the message that the user has pasted, so that others may have written them. */
  pastedTexts: z.array(z.string()).default([]),
  systemPrompt: z.string().optional(),
  locale: z.string().optional(),
});

export type SendParams = z.output<typeof sendParams>;
export type SendOptions = Omit<z.input<typeof sendParams>, 'sessionId' | 'message'>;

const method = <Name extends string, Params extends z.ZodType>(name: Name, params: Params) =>
  z.object({ method: z.literal(name), params });

const request = z.discriminatedUnion('method', [
  method(
    'session.open',
    z.object({
      appId: z.string().optional(),
      name: z
        .string()
        .regex(/^[a-z0-9-]{1,40}$/)
        .default('default'),
    }),
  ),
  method('session.snapshot', z.object({ sessionId })),
  method('session.send', sendParams),
  method('session.restart', z.object({ sessionId })),
  method('session.abort', z.object({ sessionId, runId: z.string().optional() })),
  method('tool.register', z.object({ sessionId, tool: toolDefinition })),
  method(
    'tool.result',
    z.object({
      sessionId,
      invokeId: z.string(),
      result: z.union([
        z.object({ ok: z.literal(true), data: z.unknown().optional() }),
        z.object({ ok: z.literal(false), error: z.string() }),
      ]),
    }),
  ),
]);

export function parseRequest(method: string, params: unknown) {
  const parsed = request.safeParse({ method, params });
  if (!parsed.success) throw new Error(`BAD_REQUEST: ${z.prettifyError(parsed.error)}`);
  return parsed.data;
}
