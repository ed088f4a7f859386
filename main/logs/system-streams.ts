// The desktop's own log streams: the agent's errors, the console of our pages, and the course of
// this process.
import { join } from 'node:path';
import { getUserDataDir } from '../core/paths.ts';
import { installKivoagentStderrCapture } from './console-capture.ts';
import { createSystemLogWriter, type SystemLogWriter } from './system-log.ts';

type StreamName = 'kivoagent-stderr' | 'renderer-console' | 'main-lifecycle';

const writers = new Map<StreamName, SystemLogWriter>();
let stopCapture: (() => void) | undefined;

/** Each stream has one writer, since its size is counted in memory. */
export function getSystemLog(name: StreamName): SystemLogWriter {
  let writer = writers.get(name);
  if (!writer) {
    writer = createSystemLogWriter({ name, dir: join(getUserDataDir(), 'logs') });
    writers.set(name, writer);
  }
  return writer;
}

export function startSystemLogs(): void {
  stopCapture ??= installKivoagentStderrCapture({ writer: getSystemLog('kivoagent-stderr') });
  logLifecycle('started');
}

export function stopAgentErrorCapture(): void {
  stopCapture?.();
  stopCapture = undefined;
}

export function logLifecycle(event: string, details: Record<string, unknown> = {}): void {
  getSystemLog('main-lifecycle').appendJson({
    ts: new Date().toISOString(),
    pid: process.pid,
    event,
    ...details,
  });
}
