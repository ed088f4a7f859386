// Node only. The one client of the CLI bridge. It uses node:http, not fetch: fetch is slow to load, may
// go through a proxy, and gives up after five minutes, which a long interaction can outlast.
import type { IncomingMessage } from 'node:http';
import { messageOf } from '../message-of.ts';
import { isRecord, isText, parseRecord } from '../records.ts';
import { readDiscovery } from './discovery.ts';
import type { BridgeFailure, LogStreamEvent } from './messages.ts';
import {
  type BridgeCalls,
  type BridgeRouteName,
  bridgePath,
  bridgeRoutes,
  LEASE_HEADER,
} from './routes.ts';

// An import would also evaluate the module's lazy WebSocket export, which loads all of fetch.
const { request } = process.getBuiltinModule('node:http');

export interface BridgeCallOptions<Input = undefined> {
  /** For the routes with `:id` in their path. */
  appId?: string;
  input?: Input;
  /** The revision that the caller saw last. */
  ifMatch?: number;
  leaseId?: string;
  /** There is no timeout without one. */
  signal?: AbortSignal;
  /** Overrides the search for the discovery file. */
  discoveryPath?: string;
}

export interface CliBridgeFailure<Output = never> {
  ok: false;
  /** 0 when no response came: the desktop isn't running, or the call was aborted. */
  status: number;
  json: BridgeFailure | Output | null;
  error: string;
}

export type CliBridgeResult<Output> =
  { ok: true; status: number; json: Output; error: '' } | CliBridgeFailure<Output>;

/** Never throws. A 2xx response whose body says `ok: false` is a failure too. */
export async function callBridge<Route extends BridgeRouteName>(
  route: Route,
  options: BridgeCallOptions<BridgeCalls[Route]['input']> = {},
): Promise<CliBridgeResult<BridgeCalls[Route]['output']>> {
  try {
    return await readResult(await send(route, options));
  } catch (error) {
    return { ok: false, status: 0, json: null, error: messageOf(error) };
  }
}

/** Passes an app's live events on. Resolves when the stream has ended; never throws. */
export async function followLogs(
  options: BridgeCallOptions,
  onEvent: (event: LogStreamEvent) => void,
): Promise<{ ok: true } | CliBridgeFailure> {
  try {
    const response = await send('logStream', options);
    if (response.statusCode !== 200) return (await readResult(response)) as CliBridgeFailure;
    let pending = '';
    for await (const chunk of response) {
      const blocks = (pending + chunk).split('\n\n');
      pending = blocks.pop() ?? '';
      for (const block of blocks) {
        const [, event, data] = /^event: (\S+)\ndata: (.*)$/s.exec(block) ?? [];
        if (data) onEvent({ event, data: JSON.parse(data) } as LogStreamEvent);
      }
    }
    return { ok: true };
  } catch (error) {
    if (options.signal?.aborted) return { ok: true };
    return { ok: false, status: 0, json: null, error: messageOf(error) };
  }
}

function send(route: BridgeRouteName, options: BridgeCallOptions<object | undefined>) {
  const { appId, input = {}, ifMatch, leaseId, signal } = options;
  const { port, token } = readDiscovery(options.discoveryPath);
  const [method] = bridgeRoutes[route].methods;
  const path = bridgePath(route, appId) + (method === 'GET' ? toQuery(input) : '');
  const headers = {
    authorization: `Bearer ${token}`,
    'content-type': 'application/json',
    ...(ifMatch !== undefined && { 'if-match': `rev:${ifMatch}` }),
    ...(leaseId && { [LEASE_HEADER]: leaseId }),
  };
  return new Promise<IncomingMessage>((resolve, reject) => {
    request({ host: '127.0.0.1', port, method, path, headers, signal, agent: false })
      .on('response', (response) => resolve(response.setEncoding('utf8')))
      .on('error', reject)
      .end(method === 'GET' ? undefined : JSON.stringify(input));
  });
}

function toQuery(input: object): string {
  const pairs = Object.entries(input).filter(([, value]) => value !== undefined);
  return pairs.length > 0 ? `?${new URLSearchParams(pairs)}` : '';
}

async function readResult<Output>(response: IncomingMessage): Promise<CliBridgeResult<Output>> {
  let text = '';
  for await (const chunk of response) text += chunk;
  const json = parseRecord(text) ?? null;
  const status = response.statusCode ?? 0;
  if (json && status >= 200 && status < 300 && json.ok !== false) {
    return { ok: true, status, json: json as Output, error: '' };
  }
  const error = describeFailure(json) ?? response.statusMessage ?? '';
  return { ok: false, status, json: json as BridgeFailure | null, error };
}

function describeFailure(json: Record<string, unknown> | null): string | undefined {
  if (!json) return 'the response did not come from the desktop';
  const { error, message, results } = json;
  // A debug record holds its error in a member, is one itself, or has one per failed action.
  const actionErrors = Array.isArray(results) ? results.map((result) => result?.error) : [];
  const coded = [error, json, ...actionErrors].filter(isRecord).find((one) => one.errorCode);
  if (!coded) return [error, message].find(isText);
  return `${coded.errorCode}: ${coded.msg ?? JSON.stringify(coded.actual ?? coded.ruleId)}`;
}
