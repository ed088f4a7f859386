// Outbound HTTP and WebSockets. This computer and the LAN need capabilities of their own.
import { z } from 'zod';
import type { ActionDefinitions } from '../action.ts';

const ok = z.object({ ok: z.literal(true) });
const headers = z.record(z.string(), z.string());
const bytes = z.instanceof(Uint8Array);
const channel = z.string().min(1).max(256);

const fetchAction = {
  description:
    'Makes an HTTP request without CORS limits. An object body is sent as JSON, and a JSON response is parsed.',
  payload: z.object({
    url: z.string(),
    method: z.string().optional(),
    headers: headers.optional(),
    body: z
      .union([z.string(), bytes, z.array(z.unknown()), z.record(z.string(), z.unknown())])
      .nullish(),
    /** For images and other binary responses. */
    responseType: z.enum(['text', 'base64']).optional(),
  }),
  reply: z.object({
    ok: z.boolean(),
    status: z.number(),
    statusText: z.string(),
    headers,
    body: z.unknown(),
  }),
  isAllowedBeforeInstall: true,
};

export const fetchActions = {
  fetch: fetchAction,
  'host.network.fetch': fetchAction,
} satisfies ActionDefinitions;

const needs = ['network', 'local_network', 'lan_network'];

export const webSocketActions = {
  'ws.connect': {
    description:
      'Opens a WebSocket. The events ws:open, ws:message, ws:error and ws:close carry its `channel`.',
    payload: z.object({
      url: z.string(),
      protocols: z.union([z.string(), z.array(z.string())]).optional(),
      headers: headers.optional(),
      channel: channel.optional(),
    }),
    reply: z.object({ connected: z.literal(true), channel }),
    needs,
    allowsLegacy: true,
    isAllowedBeforeInstall: true,
  },
  'ws.send': {
    description: 'Sends text or bytes on an open WebSocket.',
    payload: z.object({ channel, data: z.union([z.string(), bytes]) }),
    reply: ok,
    needs,
    allowsLegacy: true,
    isAllowedBeforeInstall: true,
  },
  'ws.close': {
    description: 'Closes a WebSocket.',
    payload: z.object({
      channel,
      code: z.union([z.literal(1000), z.int().min(3000).max(4999)]).optional(),
      reason: z.string().optional(),
    }),
    reply: ok,
    isAllowedBeforeInstall: true,
  },
} satisfies ActionDefinitions;
