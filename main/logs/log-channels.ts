import type { ErrorSample } from '../../contracts/log-events.ts';
import { sanitizeLogContent } from '../../contracts/log-sanitizer.ts';
import { isRecord, isText } from '../../contracts/records.ts';
import { withSourceColumns } from '../app-home/added-head.ts';
import { isPreinstallProbeAppId } from '../app-home/app-paths.ts';
import { getFlags } from '../core/flags.ts';
import { pushToShell } from '../ipc/push.ts';
import { handle, handleOrReject, receive } from '../ipc/registry.ts';
import { trackEvent } from './analytics.ts';
import type { AppHealthMonitor } from './app-health.ts';
import { uploadDiagnostic } from './diagnostics.ts';
import type { LogFacade } from './log-facade.ts';
import { classifyRuntimeSample } from './runtime-category.ts';

/** One console call of the shell; passed to subscribers and never stored. */
interface CapturedConsoleCall {
  level: string;
  args: unknown[];
  ts: string;
}

type ConsoleSubscriber = (call: CapturedConsoleCall) => void;

const subscribers = new Set<ConsoleSubscriber>();

/** Returns a function that unsubscribes. */
export function followShellConsole(follower: ConsoleSubscriber): () => void {
  subscribers.add(follower);
  return () => subscribers.delete(follower);
}

export function registerLogIPC(log: LogFacade): void {
  const ok = { ok: true } as const;
  handle('log:lifecycle', (appId, event) => {
    log.lifecycle(appId, event, 'renderer');
    return ok;
  });
  handle('log:feedback', (appId, event) => {
    log.feedback(appId, event, 'renderer');
    return ok;
  });
  handle('log:runtime-error', (appId, sample) => {
    reportRuntimeError(log, appId, sample);
    return ok;
  });
  handle('log:violations', (appId, contentHash, violations) => {
    log.violations(appId, contentHash, violations);
    return ok;
  });
  handle('log:flush-errors', () => {
    log.flushErrors();
    return ok;
  });
  handleOrReject('log:app-rev', (appId) => log.getAppRevSnapshot(appId));
  receive('log:page-error', ({ appId }, sample) => recordPageError(log, appId, sample), ['app']);
  receive('log:console-capture', (_caller, level, args) => {
    if (typeof level !== 'string') return;
    const ts = new Date().toISOString();
    for (const follow of subscribers) follow({ level, args: Array.isArray(args) ? args : [], ts });
  });
}

export function registerAppHealthIPC(monitor: AppHealthMonitor): void {
  handleOrReject('app-health:read', (appId) => monitor.read(appId));
  monitor.onStatusChange((event) => {
    if (getFlags().RUNTIME_MONITOR) pushToShell('kivo:app-health-changed', event);
  });
}

export function registerFlagsIPC(): void {
  handleOrReject('flags:get', () => ({ ...getFlags() }));
}

/** Stays on this machine, unlike the shell's errors: an app's messages may hold the user's data. */
function recordPageError(log: LogFacade, appId: string | undefined, raw: unknown): void {
  if (!appId || isPreinstallProbeAppId(appId) || !isRecord(raw)) return;
  const sample: ErrorSample = {
    kind: raw.kind === 'promise_rejection' ? raw.kind : 'js_error',
    message: String(raw.message ?? ''),
    stack: isText(raw.stack) ? raw.stack : undefined,
    url: isText(raw.url) ? raw.url : undefined,
    line: Number(raw.line) || undefined,
    col: Number(raw.col) || undefined,
  };
  const { category, severity } = classifyRuntimeSample(sample);
  log.runtimeError(appId, { ...withSourceColumns(appId, sample), category, severity });
}

function reportRuntimeError(log: LogFacade, appId: string, raw: ErrorSample): void {
  if (!isRecord(raw)) throw new Error('INVALID_SAMPLE: a runtime error must be a record');
  // Pages can throw any value, including ones without a message.
  const sample: ErrorSample = { ...raw, message: String(raw.message ?? '') };
  const { category, severity, isRemote } = classifyRuntimeSample(sample);
  const enriched = {
    ...sample,
    category: sample.category ?? category,
    severity: sample.severity ?? severity,
  };
  log.runtimeError(appId, enriched);
  if (!isRemote) return;

  trackEvent('error_runtime', {
    appId,
    kind: sample.kind,
    message: sanitizeLogContent(sample.message).slice(0, 200),
    category: enriched.category,
    severity: enriched.severity,
  });
  // Not awaited: the error is logged locally whether or not the upload succeeds.
  void uploadDiagnostic({
    appId,
    code: sample.kind,
    message: sample.message || 'Runtime error',
    diagnostic: sample.stack || sample.url || sample.message,
  });
}
