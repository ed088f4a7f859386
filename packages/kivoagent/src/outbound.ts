// Delivers messages through the host's messengers. Hosts import this without loading the engine.
import { createHash } from 'node:crypto';
import { setTimeout as sleep } from 'node:timers/promises';
import type { OutboundChannel, ResolvedSendRequest, SendResult } from './types.ts';

const MAX_ATTEMPTS = 3;
const FIRST_RETRY_MS = 500;
/** A caller that would have to wait longer gets the error, with its `retryAfterMs`. */
const MAX_WAIT_MS = 10_000;

const channels = new Map<string, OutboundChannel>();

export function registerOutboundChannel(channel: OutboundChannel): void {
  channels.set(channel.channel, channel);
}

/** Retries what may pass later. Rejects if the signal aborts between two attempts. */
export async function sendOutbound(
  name: string,
  {
    idempotencyKey,
    ...request
  }: Omit<ResolvedSendRequest, 'dedupeKey'> & { idempotencyKey: string },
  signal?: AbortSignal,
): Promise<SendResult> {
  const channel = channels.get(name);
  if (!channel) throw new Error(`UNKNOWN_CHANNEL: ${name} is not registered`);
  const dedupeKey = createHash('sha256')
    .update(request.sender.appId + idempotencyKey)
    .digest('base64url');
  for (let attempt = 1; ; attempt++) {
    const result = await channel.send({ ...request, dedupeKey });
    if (result.ok || !result.error.retriable || attempt === MAX_ATTEMPTS) return result;
    const waitMs = Math.max(FIRST_RETRY_MS * 2 ** (attempt - 1), result.error.retryAfterMs ?? 0);
    if (waitMs > MAX_WAIT_MS) return result;
    await sleep(waitMs, undefined, { signal });
  }
}
