// Turns the workflow events of the command-line tool into run events, live or from its log.
import { statSync } from 'node:fs';
import { resolve } from 'node:path';
import { readNewestLines } from '@kivostrell/node-kit/json-lines';
import type { LedgerGate } from '../../contracts/authoring/delivery-ledger.ts';
import type { ProgressPhase } from '../../contracts/authoring/progress.ts';
import type { RunEventDraft } from '../../contracts/authoring/run-events.ts';
import { parseEventJsonl, type WorkflowEvent } from '../../contracts/authoring/workflow-events.ts';
import { readWorkspaceLock } from '../../contracts/authoring/workspace.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { toReverseDnsAppId } from '../../contracts/package/app-id.ts';
import { isText, ownValue } from '../../contracts/records.ts';

const GATE_PHASES: Record<LedgerGate, ProgressPhase> = {
  validate: 'autotest',
  pack: 'autotest',
  manifest_hash_verified: 'autotest',
  runtime_probe: 'autotest',
  port_conflict_free: 'install',
  userdata_writable: 'install',
  install: 'install',
  host_ready: 'done',
};

export function eventToLegacySse(event: WorkflowEvent): RunEventDraft[] {
  const ids = withoutUndefined({ runId: event.runId, appId: event.appId });
  switch (event.type) {
    case 'gate':
      return gateEvents(event, ids);
    case 'terminate': {
      const message = event.error || 'KivoStrell delivery failed';
      return event.ok === false || event.runState === 'Aborted'
        ? [{ event: 'error', data: { message, ...ids } }]
        : [{ event: 'done', data: { ok: true, ...ids } }];
    }
    case 'audit':
      return [{ event: 'health_event', data: { kind: 'audit', ...ids, ...event } }];
    default:
      return [{ event: 'kivostrell_event', data: event }];
  }
}

function gateEvents(event: WorkflowEvent, ids: object): RunEventDraft[] {
  const { gate, state, errorCount, warningCount, criticalCount, errors, runState, seq } = event;
  if (!gate || !state) return [];
  const findings = withoutUndefined({ errorCount, warningCount, criticalCount, errors });
  const reason = event.reason ?? null;
  const ledgerStatus =
    runState === 'Sealed' ? 'done' : runState === 'Aborted' ? 'aborted' : 'running';
  const delivery: RunEventDraft = {
    event: 'delivery_event',
    data: { ...ids, gate, state, reason, ...findings, ledgerStatus },
  };
  const phase = ownValue(GATE_PHASES, gate);
  // Only the ledger may say "done".
  if (!phase || phase === 'done') return [delivery];
  const text = event.display?.i18nKey;
  return [delivery, { event: 'progress_event', data: { ...ids, phase, seq, text } }];
}

/** An undefined id would replace the stream's own. */
function withoutUndefined(fields: object): object {
  return Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined));
}

interface WorkflowReplay {
  events: WorkflowEvent[];
  lock?: NonNullable<ReturnType<typeof readWorkspaceLock>>;
  eventsPath?: string;
  truncated?: boolean;
  reason?:
    | 'missing_workspace_lock'
    | 'run_id_mismatch'
    | 'app_id_mismatch'
    | 'missing_events_path'
    | 'read_failed';
  error?: string;
}

/** Recovers events that the live output missed. Those of an earlier run are never returned. */
export function readWorkflowEventsFromWorkspace({
  cwd,
  runId,
  appId,
  maxBytes = 5 * 1024 * 1024,
}: {
  cwd: string;
  runId?: string;
  appId?: string;
  maxBytes?: number;
}): WorkflowReplay {
  const lock = readWorkspaceLock(cwd);
  if (!lock) return { events: [], reason: 'missing_workspace_lock' };
  if (differ(runId, lock.runId)) return { events: [], lock, reason: 'run_id_mismatch' };
  if (differ(installIdOf(appId), installIdOf(lock.appId))) {
    return { events: [], lock, reason: 'app_id_mismatch' };
  }
  if (!isText(lock.eventsPath)) return { events: [], lock, reason: 'missing_events_path' };
  const eventsPath = resolve(cwd, lock.eventsPath);
  try {
    const truncated = statSync(eventsPath).size > maxBytes;
    const events = parseEventJsonl(readNewestLines(eventsPath, maxBytes)).filter(
      (event) =>
        (!runId || event.runId === runId) && !differ(installIdOf(appId), installIdOf(event.appId)),
    );
    return { events, eventsPath, lock, truncated };
  } catch (error) {
    return { events: [], eventsPath, lock, reason: 'read_failed', error: messageOf(error) };
  }
}

/** The tool names an app by its installed id in events, and as its caller did in the lock. */
const installIdOf = (appId: unknown) =>
  isText(appId) ? (toReverseDnsAppId(appId) ?? undefined) : undefined;

const differ = (wanted?: string, found?: string) => Boolean(wanted && found && wanted !== found);
