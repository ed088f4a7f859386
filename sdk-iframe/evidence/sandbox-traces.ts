// What the desktop recorded about an app's use of its sandbox, and which of it blocks a run.
import { recordOf } from '../../contracts/records.ts';
import { isTestRefusal } from '../../contracts/review/trial-errors.ts';
import { type Fields, textOf } from './values.ts';

export interface SandboxTrace {
  ts: string;
  category: string;
  action: string;
  status: string;
  runId: unknown;
  detail: Fields;
  source: unknown;
  seq: unknown;
}

const traceGroups = {
  process: ['host_process'],
  fileSystem: ['app_fs', 'host_fs'],
  network: ['host_network'],
  runtime: ['runtime_console', 'runtime_diagnostic', 'runtime_visual'],
  other: ['authoring', 'bridge', 'permission', 'tool_broker'],
};

export type TraceGroup = keyof typeof traceGroups;

const TIMELINE_CATEGORIES = Object.values(traceGroups).flat();

const failureWords =
  /PERMISSION_DENIED|outputContract|BINARY_|出错|error|failed|exception|unhandled|rejection|blocked|timeout/i;
/** These say what was asked for, not how it went: "-loglevel error" or "errors.json" is no failure. */
const requestFields = new Set([
  'command',
  'resolvedCommand',
  'args',
  'cwd',
  'effectiveCwd',
  'requestedPath',
  'url',
]);

export const tracesOf = (traces: SandboxTrace[], group: TraceGroup): SandboxTrace[] =>
  traces.filter(({ category }) => traceGroups[group].includes(category));

export function sandboxTraceEntries(entries: Fields[]): SandboxTrace[] {
  return entries
    .filter((entry) => entry.event_type === 'sandbox_observer' || entry.type === 'sandbox_observer')
    .map((entry) => ({
      ts: textOf(entry.ts),
      category: textOf(entry.category),
      action: textOf(entry.action),
      status: textOf(entry.status),
      runId: entry.run_id ?? entry.runId,
      detail: recordOf(entry.detail),
      source: entry.source,
      seq: entry.seq,
    }))
    .filter(({ category }) => !category || TIMELINE_CATEGORIES.includes(category));
}

export function collectBlockersFromTraces(traces: SandboxTrace[]): string[] {
  const texts = traces.filter(isBlocker).map(({ category, action, status, detail }) => {
    const code = textOf(detail.errorCode || detail.exitCode || status || 'issue');
    const message = textOf(detail.message || detail.stderrTail);
    return `${category || 'sandbox'}.${action || 'unknown'}: ${code} ${message}`.trim();
  });
  return [...new Set(texts)].slice(0, 12);
}

function isBlocker({ status, detail }: SandboxTrace): boolean {
  // The self-test itself refuses dialogs, and a missing optional file is recorded as "ok".
  if (isTestRefusal(textOf(detail.message))) return false;
  // The user has had the main copy open, which the run does not change.
  if (detail.isOfMain) return false;
  if (status === 'error' || Number(detail.exitCode)) return true;
  if (detail.errorCode === 'NOT_FOUND') return false;
  // Only values count: a clean probe has an empty list named `errors`.
  const values = Object.entries(detail).flatMap(([name, value]) =>
    requestFields.has(name) ? [] : stringsIn(value),
  );
  return failureWords.test(values.join('\n').slice(0, 1800));
}

function stringsIn(value: unknown): string[] {
  if (typeof value === 'string') return [value];
  return typeof value === 'object' && value ? Object.values(value).flatMap(stringsIn) : [];
}
