// The server as a process: listening, the port file, and every way in which it ends.
import { once } from 'node:events';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { getRequestListener } from '@hono/node-server';
import { replaceFileSync } from '@kivostrell/node-kit/atomic-write';
import { endAllTrees, isProcessAlive } from '@kivostrell/node-kit/process-tree';
import type { Hono } from 'hono';
import { readPortFile, removePortFileOf } from '../../contracts/authoring/port-file.ts';
import { API_HOSTNAME } from '../../contracts/authoring/server-routes.ts';
import { messageOf } from '../../contracts/message-of.ts';
import type { ServerContext } from './context.ts';

const exitTimeoutMs = 1500;
const abandonmentCheckMs = 2000;

export async function runServer(context: ServerContext, app: Hono): Promise<void> {
  // The server outlives a killed desktop, and its output then has no reader.
  for (const output of [process.stdout, process.stderr]) output.on('error', () => {});
  // Also after an uncaught error: an agent left behind would go on writing.
  process.on('exit', endAllTrees);
  context.ledgers.sweepRunningLedgersOnStartup();
  context.ledgers.gcTerminalLedgers();

  // The global Request and Response stay native, since the model proxy passes them to `fetch`.
  const server = createServer(getRequestListener(app.fetch, { overrideGlobalObjects: false }));
  await once(server.listen(context.config.port, API_HOSTNAME), 'listening');
  context.port = (server.address() as AddressInfo).port;

  const shutDown = (reason: string) => shutdownSdkIframeServer(context, server, reason);
  // `disconnect`: a test holds an IPC channel to the server, which closes when the test is killed.
  for (const event of ['SIGTERM', 'SIGINT', 'SIGHUP', 'disconnect']) {
    process.on(event, () => shutDown(event));
  }
  publishPortFile(context);
  watchForAbandonment(context, () => shutDown('abandoned'));
  console.log(`[desktop-sdk-iframe] listening on http://${API_HOSTNAME}:${context.port}`);
}

function publishPortFile({ config: { portFile }, port, token }: ServerContext): void {
  try {
    replaceFileSync(portFile, JSON.stringify({ port, pid: process.pid, token }), { mode: 0o600 });
  } catch (error) {
    console.warn(`[desktop-sdk-iframe] failed to write port file: ${messageOf(error)}`);
  }
}

/** Once its desktop and its port file are both gone, nobody can adopt or stop this server. */
function watchForAbandonment({ config, streams }: ServerContext, onAbandoned: () => void): void {
  const { portFile } = config;
  const launcherPid = process.ppid;
  setInterval(() => {
    const isReachable = isProcessAlive(launcherPid) || readPortFile(portFile)?.pid === process.pid;
    if (!isReachable && streams.listOpen().length === 0) onAbandoned();
  }, abandonmentCheckMs).unref();
}

function shutdownSdkIframeServer(context: ServerContext, server: Server, reason: string): void {
  const { config, registry, shutdown, streams } = context;
  if (shutdown.signal.aborted) return;
  console.log(`[desktop-sdk-iframe] shutting down reason=${reason}`);
  removePortFileOf(config.portFile, process.pid);
  setTimeout(() => process.exit(0), exitTimeoutMs).unref();
  // The streams end first, so that a run which reacts to its abort cannot record another outcome.
  for (const stream of streams.listOpen()) stream.append('aborted', { reason });
  for (const controller of registry.activeRuns.values()) controller.abort(reason);
  for (const input of registry.activeInputStreams.values()) input.close(reason);
  registry.activeInputStreams.clear();
  shutdown.abort(reason);
  server.close(() => process.exit(0));
  // A connection becomes idle only once its last frame has been written.
  setInterval(() => server.closeIdleConnections(), 25).unref();
}
