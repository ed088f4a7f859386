// Services of the desktop: system facts, the clipboard, notifications and the user's model.
import { z } from 'zod';
import type { ActionDefinitions } from '../action.ts';

const nothing = z.object({});
const ok = z.object({ ok: z.literal(true) });

export const systemActions = {
  'system.getLocale': {
    description: "Returns the desktop's language.",
    payload: nothing,
    reply: z.enum(['en', 'zh-CN']),
    isAllowedBeforeInstall: true,
  },
  'system.getThemeMode': {
    description: "Returns whether the desktop's theme is light or dark.",
    payload: nothing,
    reply: z.enum(['light', 'dark']),
    isAllowedBeforeInstall: true,
  },
  'host.desktop.metrics': {
    description: "Returns the computer's processor count, load, memory and uptime.",
    payload: nothing,
    reply: ok.extend({
      platform: z.string(),
      cpuCount: z.number(),
      loadAverage: z.array(z.number()),
      totalMemoryBytes: z.number(),
      freeMemoryBytes: z.number(),
      uptimeSeconds: z.number(),
    }),
  },
} satisfies ActionDefinitions;

const clipboardRead = {
  description: 'Reads the text on the clipboard.',
  payload: nothing,
  reply: ok.extend({ text: z.string() }),
};
const clipboardWrite = {
  needsNoAnswer: true,
  description: 'Copies a text, or a PNG image given as base64 or as a data URI.',
  payload: z.union([
    z.string(),
    z.object({ text: z.string().optional(), imagePngBase64: z.string().optional() }),
  ]),
  reply: ok.extend({ type: z.enum(['text/plain', 'image/png']) }),
};

export const clipboardActions = {
  'clipboard.read': clipboardRead,
  'clipboard.write': clipboardWrite,
  'host.clipboard.read': clipboardRead,
  'host.clipboard.write': clipboardWrite,
} satisfies ActionDefinitions;

export const notificationActions = {
  'notification.show': {
    description:
      'Shows a system notification, at most 10 a minute. A click reaches `lifecycle.onWake` with `data`.',
    payload: z.object({
      title: z.string().min(1).max(256),
      body: z.string().max(2048).optional(),
      data: z.unknown().optional(),
      chainId: z.string().optional(),
      idempotencyKey: z.string().optional(),
    }),
    reply: ok.extend({ notificationId: z.string() }),
    needs: ['notification', 'host.notification.system'],
  },
} satisfies ActionDefinitions;

const message = z.object({ role: z.enum(['system', 'user', 'assistant']), content: z.string() });

export const modelActions = {
  'llm:complete': {
    description:
      "Asks the user's model, with `messages` or a single `prompt`. At most 10 calls a minute.",
    payload: z
      .object({
        messages: z.array(message).min(1).optional(),
        prompt: z.string().min(1).optional(),
        system: z.string().optional(),
        maxTokens: z.int().positive().optional(),
        temperature: z.number().min(0).max(2).optional(),
        chainId: z.string().optional(),
      })
      .refine(({ messages, prompt }) => messages || prompt, 'messages or prompt is required'),
    reply: ok.extend({ text: z.string(), tokensUsed: z.number() }),
  },
} satisfies ActionDefinitions;
