// Captures what a feedback report needs: our pages' console output, the agent's tagged errors and
// warnings, and fatal events. All of it is untrusted text: escape it before using it anywhere.
import { inspect } from 'node:util';
import type { SystemLogWriter } from './system-log.ts';

const MAX_MESSAGE_CHARS = 4096;
const TRUNCATION_SUFFIX = '…(truncated)';

const levelNames = ['verbose', 'info', 'warning', 'error'] as const;

/** As a page reports it: levels 0 (verbose) to 3 (error). */
export interface PageConsoleMessage {
  level: number;
  message: string;
  line: number;
  sourceId: string;
}

interface ConsolePage {
  onConsoleMessage(listener: (message: PageConsoleMessage) => void): () => void;
}

interface RendererCaptureOpts {
  writer: Pick<SystemLogWriter, 'appendJson'>;
  source: 'main-window' | 'sdk-iframe' | 'wcv-host';
  minLevel?: 'info' | 'warning' | 'error';
}

interface KivoagentCaptureOpts {
  writer: Pick<SystemLogWriter, 'appendJson'>;
  isKivoagentLine?: (firstArgument: unknown) => boolean;
}

/** Listens in the main process, so it still records while the page itself hangs. */
export function attachRendererConsoleCapture(
  page: ConsolePage,
  { writer, source, minLevel = 'warning' }: RendererCaptureOpts,
): () => void {
  const threshold = levelNames.indexOf(minLevel);
  let stopListening: (() => void) | undefined = page.onConsoleMessage((entry) => {
    if (!Number.isFinite(entry.level) || entry.level < threshold) return;
    try {
      writer.appendJson({
        ts: new Date().toISOString(),
        source,
        level: levelNames[entry.level] ?? 'info',
        message: cut(String(entry.message ?? '')),
        line: typeof entry.line === 'number' ? entry.line : 0,
        source_id: typeof entry.sourceId === 'string' ? entry.sourceId : '',
      });
    } catch (error) {
      console.warn(`[renderer-console-capture] writer threw: ${(error as Error).message}`);
    }
  });
  return () => {
    const stop = stopListening;
    stopListening = undefined;
    try {
      stop?.();
    } catch (error) {
      console.warn(`[renderer-console-capture] dispose off() failed: ${(error as Error).message}`);
    }
  };
}

/** Installs nest: the last one installed must be disposed first. */
export function installKivoagentStderrCapture({
  writer,
  isKivoagentLine = hasAgentTag,
}: KivoagentCaptureOpts): () => void {
  const restoreError = wrapConsole('error', 'error');
  const restoreWarn = wrapConsole('warn', 'warn');
  process.on('uncaughtException', recordException);
  process.on('unhandledRejection', recordRejection);

  return () => {
    restoreError();
    restoreWarn();
    process.off('uncaughtException', recordException);
    process.off('unhandledRejection', recordRejection);
  };

  function wrapConsole(method: 'error' | 'warn', level: string): () => void {
    const previous = console[method];
    const wrapper = (...args: unknown[]) => {
      quietly(() => previous.apply(console, args));
      if (args.length === 0) return;
      quietly(() => {
        const [first, ...rest] = args;
        if (!isKivoagentLine(first)) return;
        writer.appendJson({
          ts: new Date().toISOString(),
          level,
          source: 'kivoagent',
          message: stringifyArg(first),
          args: rest.map(stringifyArg),
        });
      });
    };
    console[method] = wrapper;
    return () => {
      if (console[method] === wrapper) console[method] = previous;
    };
  }

  function recordException(error: unknown): void {
    const { name, message, stack } = (error ?? {}) as Partial<Error>;
    recordFatal({
      name: name || 'Error',
      message: message || (error instanceof Error ? '' : stringifyArg(error)),
      stack: stack ?? '',
    });
  }

  function recordRejection(reason: unknown): void {
    if (reason instanceof Error) {
      recordFatal({ name: reason.name, message: reason.message, stack: reason.stack ?? '' });
      return;
    }
    const error = new Error(stringifyArg(reason));
    error.name = 'UnhandledRejection';
    recordFatal({ name: error.name, message: error.message, stack: error.stack ?? '' });
  }

  function recordFatal(err: { name: string; message: string; stack: string }): void {
    quietly(() =>
      writer.appendJson({ ts: new Date().toISOString(), level: 'fatal', source: 'process', err }),
    );
  }
}

function hasAgentTag(firstArgument: unknown): boolean {
  return typeof firstArgument === 'string' && firstArgument.startsWith('[kivoagent');
}

function stringifyArg(value: unknown): string {
  if (typeof value === 'string') return value;
  if (value instanceof Error) return value.stack || `${value.name}: ${value.message}`;
  try {
    return inspect(value, { depth: 2, breakLength: Number.POSITIVE_INFINITY, compact: true });
  } catch {
    return '<inspect-failed>';
  }
}

function cut(text: string): string {
  return text.length > MAX_MESSAGE_CHARS
    ? text.slice(0, MAX_MESSAGE_CHARS) + TRUNCATION_SUFFIX
    : text;
}

/** Swallows errors: the capture itself must never throw or produce more console output. */
function quietly(work: () => void): void {
  try {
    work();
  } catch {}
}
