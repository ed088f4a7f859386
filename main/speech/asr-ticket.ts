// Signs the addresses at which apps stream audio to the speech-recognition proxy. The signing secret
// never leaves the main process.
import { createHmac, hash } from 'node:crypto';
import { readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { parseEnv } from 'node:util';
import type { ActionReply } from '../../contracts/app-bridge/actions.ts';
import { getDotFolder } from '../core/paths.ts';

const streamPath = '/v2/asr/stream';
const ticketsPerWindow = 30;
const windowMs = 60_000;

/** When each app received its recent tickets, oldest first. */
const issuedAt = new Map<string, number[]>();

export function signAsrTicket(appId: string, path = streamPath): ActionReply<'media.asr.ticket'> {
  if (!appId) return { __error: 'INVALID_ARGS', message: 'appId is required' };
  if (path !== streamPath)
    return { __error: 'INVALID_PATH', message: `path must be ${streamPath}` };
  const proxy = URL.parse(process.env.KIVOSTRELL_ASR_URL ?? '');
  const secret = findSigningSecret();
  if (!proxy || !secret) {
    const message = 'Speech recognition needs KIVOSTRELL_ASR_URL and a signing secret';
    return { __error: 'NOT_CONFIGURED', message };
  }
  const retryAfterMs = takeFromBudget(appId);
  if (retryAfterMs > 0) {
    const message = `At most ${ticketsPerWindow} tickets a minute`;
    return { __error: 'RATE_LIMITED', message, retryAfterMs };
  }

  const ts = String(Math.floor(Date.now() / 1000));
  const signed = ['GET', path, ts, appId, hash('sha256', '')].join(':');
  const sig = createHmac('sha256', secret).update(signed).digest('hex');
  return { url: `${proxy.origin}${path}?${new URLSearchParams({ ts, sig, device: appId })}` };
}

/** Counts a ticket and returns 0, or returns the time until the sliding window has room again. */
function takeFromBudget(appId: string): number {
  const now = performance.now();
  const recent = (issuedAt.get(appId) ?? []).filter((time) => now - time < windowMs);
  const [oldest = now] = recent;
  if (recent.length >= ticketsPerWindow) return Math.ceil(windowMs - (now - oldest));
  issuedAt.set(appId, [...recent, now]);
  return 0;
}

function findSigningSecret(): string | undefined {
  return process.env.KIVO_HMAC_SECRET?.replace(/^"(.*)"$/s, '$1') || readStoredSecret();
}

function readStoredSecret(): string | undefined {
  const file = join(getDotFolder(), '.env');
  const facts = statSync(file, { throwIfNoEntry: false });
  if (!facts?.isFile()) return undefined;
  if (process.platform !== 'win32' && (facts.mode & 0o077) !== 0) {
    console.warn(`[asr-ticket] ignoring ${file}: only its owner may have access to it`);
    return undefined;
  }
  return parseEnv(readFileSync(file, 'utf8')).EMBEDDED_FACTORY_SECRET;
}
