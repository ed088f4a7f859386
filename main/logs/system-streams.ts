// The desktop's own log streams: the agent's errors, those of the chat and the shell, our pages'
// console, and process events.
import { join } from 'node:path';
import type { Desktop, Page } from '@kivostrell/desktop-runtime/interface';
import { getAppVersion } from '../core/app-version.ts';
import { getUserDataDir } from '../core/paths.ts';
import { attachRendererConsoleCapture, installKivoagentStderrCapture } from './console-capture.ts';
import { createSystemLogWriter, type SystemLogWriter } from './system-log.ts';

type StreamName = 'kivoagent-stderr' | 'shell-errors' | 'renderer-console' | 'main-lifecycle';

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

export function startSystemLogs(desktop: Desktop): void {
  stopCapture ??= installKivoagentStderrCapture({ writer: getSystemLog('kivoagent-stderr') });
  logLifecycle('started', { version: getAppVersion() });
  desktop.on('ready', () => logLifecycle('ready'));
  desktop.on('child-process-gone', (gone) => logLifecycle('child-process-gone', { ...gone }));
  desktop.on('window-all-closed', () => logLifecycle('all-windows-closed'));
  desktop.on('will-quit', () => logLifecycle('ended'));
}

/** Records the warnings and errors of one of our own pages for its lifetime. */
export function recordConsole(page: Page): void {
  const levels = ['debug', 'info', 'warn', 'error'];
  attachRendererConsoleCapture(
    {
      onConsoleMessage: (listener) =>
        page.on('console', ({ level, text, line, source }) =>
          listener({ level: levels.indexOf(level), message: text, line, sourceId: source }),
        ),
    },
    { writer: getSystemLog('renderer-console'), source: 'main-window' },
  );
}

export function stopAgentErrorCapture(): void {
  stopCapture?.();
  stopCapture = undefined;
}

function logLifecycle(event: string, details: Record<string, unknown> = {}): void {
  getSystemLog('main-lifecycle').appendJson({
    ts: new Date().toISOString(),
    pid: process.pid,
    event,
    ...details,
  });
}
