// Samples the failed requests of a page's top frame: metadata only, never headers or bodies.
import { setTimeout as sleep } from 'node:timers/promises';
import { lowerCaseHeaders } from '../browser-host/network-risk.ts';
import { redactBrowserUrlForOutput } from '../browser-host/redact-url.ts';
import { untilAborted } from '../page-debugger/abort.ts';
import { clamp } from './limits.ts';
import type { PageDriver } from './page-driver.ts';

const MAX_NETWORK_EVENTS = 200;
const MAX_NETWORK_RESULT_CHARS = 25_000;

interface Budget {
  maxItems?: number;
  maxChars?: number;
}

/** The fields that we read, of three events of the Network domain. */
interface NetworkEvent {
  requestId: string;
  /** In seconds. */
  timestamp: number;
  frameId?: string;
  type?: string;
  errorText?: string;
  initiator?: { type: string };
  request?: { url: string; method: string };
  response?: NetworkResponse;
}

interface NetworkResponse {
  status: number;
  statusText: string;
  mimeType: string;
  headers: Record<string, string>;
  fromDiskCache?: boolean;
  fromPrefetchCache?: boolean;
  fromServiceWorker?: boolean;
}

export async function captureBrowserNetworkErrors(
  { page, session }: PageDriver,
  {
    windowSeconds,
    budget,
    signal,
  }: { windowSeconds: number; budget?: Budget; signal?: AbortSignal },
) {
  const startedAt = Date.now();
  const { frameTree } = await session.send<{ frameTree: { frame: { id: string } } }>(
    'Page.getFrameTree',
  );
  const requests = new Map<string, NetworkEvent>();
  const errors: object[] = [];
  const stopListening = page.debugger.on('message', ({ method, params }) => {
    const event = params as NetworkEvent;
    if (method === 'Network.requestWillBeSent' && event.frameId === frameTree.frame.id) {
      requests.set(event.requestId, event);
    }
    const hasFailed =
      method === 'Network.loadingFailed' ||
      (method === 'Network.responseReceived' && (event.response?.status ?? 0) >= 400);
    const sent = hasFailed && requests.get(event.requestId);
    if (sent) errors.push(describeError(sent, event));
  });
  try {
    await session.send('Network.enable');
    await untilAborted(sleep(windowSeconds * 1000), signal);
  } finally {
    stopListening();
    await session.send('Network.disable').catch(() => {});
  }
  return { ...keepNewest(errors, budget), capturedForMs: Date.now() - startedAt };
}

function describeError(sent: NetworkEvent, { response, errorText, timestamp }: NetworkEvent) {
  return {
    requestId: sent.requestId,
    url: redactBrowserUrlForOutput(sent.request?.url),
    method: sent.request?.method ?? 'GET',
    resourceType: sent.type ?? 'Other',
    timestamp: new Date().toISOString(),
    initiatorType: sent.initiator?.type,
    timingMs: Math.max(0, Math.round((timestamp - sent.timestamp) * 1000)),
    ...(response
      ? describeResponse(response)
      : { errorText: errorText || 'Network loading failed' }),
  };
}

function describeResponse(response: NetworkResponse) {
  const { status, statusText, mimeType, fromDiskCache, fromPrefetchCache } = response;
  const headers = lowerCaseHeaders(response.headers);
  const length = Number(headers.get('content-length'));
  return {
    status,
    statusText,
    contentType: headers.get('content-type')?.slice(0, 256) ?? mimeType,
    contentLength: length >= 0 ? Math.floor(length) : undefined,
    fromCache: Boolean(fromDiskCache || fromPrefetchCache || response.fromServiceWorker),
  };
}

export function keepNewest<T>(errors: T[], { maxItems = 50, maxChars = 20_000 }: Budget = {}) {
  const events = errors.slice(-clamp(maxItems, 1, MAX_NETWORK_EVENTS));
  const limit = clamp(maxChars, 1000, MAX_NETWORK_RESULT_CHARS);
  while (JSON.stringify(events).length > limit) events.shift();
  return { events, totalEstimate: errors.length, truncated: events.length < errors.length };
}
