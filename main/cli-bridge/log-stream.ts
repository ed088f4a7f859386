// Server-sent events with an app's errors and health changes, and the shell's console lines.
import type { ServerResponse } from 'node:http';
import type { LogStreamEvent } from '../../contracts/cli-bridge/messages.ts';
import { sanitizeAppId } from '../app-home/app-paths.ts';
import { followShellConsole } from '../logs/log-channels.ts';
import { getAppHealthMonitor, getLogFacade } from '../logs/services.ts';
import { BridgeError } from './http.ts';
import { sanitizeOutput } from './scrub.ts';

const GLOBAL_MAX_CONNECTIONS = 32;
/** All clients share one token, so this bounds the apps of all streams together. */
const PER_TOKEN_MAX_APPS = 8;
const PING_INTERVAL_MS = 30_000;
const SLOW_CONSUMER_DRAIN_MS = 1_000;
/** Errors wait up to a minute for repeats, which is too long for somebody who is watching. */
const ERROR_FLUSH_INTERVAL_MS = 1_000;

type CloseReason = 'client-disconnect' | 'write-error' | 'slow-consumer' | 'shutdown';

const connections = new Set<SseConnection>();
let stopObserving: (() => void) | undefined;

export function addSseConnection(appId: string, response: ServerResponse): void {
  if (response.destroyed) return;
  if (connections.size >= GLOBAL_MAX_CONNECTIONS) {
    throw new BridgeError(503, 'E_SSE_GLOBAL_CAP: too many active streams');
  }
  const apps = new Set(connections.values().map((connection) => connection.appId)).add(appId);
  if (apps.size > PER_TOKEN_MAX_APPS) {
    throw new BridgeError(429, `E_SSE_FANOUT: max ${PER_TOKEN_MAX_APPS} apps per principal`);
  }
  stopObserving ??= observe();
  response.writeHead(200, {
    'Content-Type': 'text/event-stream; charset=utf-8',
    'Cache-Control': 'no-cache, no-transform',
    Connection: 'keep-alive',
    'X-Content-Type-Options': 'nosniff',
  });
  const connection = new SseConnection(appId, response);
  connections.add(connection);
  connection.write(format('hello', { appId, ts: new Date().toISOString() }));
}

export function closeAllSseConnections(): void {
  for (const connection of connections) connection.close('shutdown');
}

function observe(): () => void {
  const timer = setInterval(() => getLogFacade().flushErrors(), ERROR_FLUSH_INTERVAL_MS).unref();
  const stops = [
    () => clearInterval(timer),
    getLogFacade().registerErrorObserver((fold) => broadcast('runtime-error', fold, fold.app_id)),
    getAppHealthMonitor().onStatusChange((change) =>
      broadcast('health-changed', change, change.appId),
    ),
    followShellConsole((line) => broadcast('console-capture', line)),
  ];
  return () => {
    for (const stop of stops) stop();
  };
}

/** Without an app id the event goes to every stream. */
function broadcast(event: LogStreamEvent['event'], payload: object, appId?: string): void {
  const text = format(event, payload);
  for (const connection of connections) {
    if (appId === undefined || connection.appId === sanitizeAppId(appId)) connection.write(text);
  }
}

function format(event: LogStreamEvent['event'], payload: object): string {
  return `event: ${event}\ndata: ${JSON.stringify(sanitizeOutput(payload))}\n\n`;
}

class SseConnection {
  readonly appId: string;
  readonly #response: ServerResponse;
  readonly #pingTimer: NodeJS.Timeout;
  #drainWatchdog: NodeJS.Timeout | undefined;

  constructor(appId: string, response: ServerResponse) {
    this.appId = appId;
    this.#response = response;
    const ping = () => this.write(format('ping', { ts: new Date().toISOString() }));
    this.#pingTimer = setInterval(ping, PING_INTERVAL_MS).unref();
    response.on('close', () => this.close('client-disconnect'));
    response.on('error', () => this.close('write-error'));
    response.on('drain', () => {
      clearTimeout(this.#drainWatchdog);
      this.#drainWatchdog = undefined;
    });
  }

  write(text: string): void {
    if (this.#response.write(text)) return;
    this.#drainWatchdog ??= setTimeout(() => {
      console.warn(`[sse] slow consumer (appId=${this.appId}) — evicting`);
      this.close('slow-consumer');
    }, SLOW_CONSUMER_DRAIN_MS);
  }

  close(reason: CloseReason): void {
    if (!connections.delete(this)) return;
    clearInterval(this.#pingTimer);
    clearTimeout(this.#drainWatchdog);
    // A consumer that never reads again must not hold its socket and buffer for ever.
    this.#response.setTimeout(PING_INTERVAL_MS).end(format('close', { reason }));
    if (connections.size > 0) return;
    stopObserving?.();
    stopObserving = undefined;
  }
}
