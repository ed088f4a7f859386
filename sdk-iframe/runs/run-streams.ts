import { SERVER_RESTARTED_REASON } from '../../contracts/authoring/run-events.ts';
import {
  type AuthoringRunRecord,
  isTerminalRun,
  type RuntimeMode,
} from '../../contracts/authoring/run-record.ts';
import { messageOf } from '../../contracts/message-of.ts';
import type { RunEventRecord } from './event-record.ts';
import { RunEventStream } from './run-event-stream.ts';
import type { AuthoringRunStore, RunPatch } from './run-store.ts';

/** How long a closed stream stays in memory. */
const cleanupDelayMs = 300_000;

/** The event streams in memory, backed by the run store for those that have left it. */
export class RunStreams {
  readonly #store: AuthoringRunStore;
  readonly #streams = new Map<string, RunEventStream>();

  constructor(store: AuthoringRunStore) {
    this.#store = store;
  }

  get(runId: string): RunEventStream | undefined {
    return this.#streams.get(runId);
  }

  listOpen(): RunEventStream[] {
    return [...this.#streams.values()].filter((stream) => !stream.isClosed);
  }

  /**
   * Stores a run's record and opens its stream in one step: a reader in between would take the run
   * for an interrupted one. For a run id that is already known, `isNew` is false, and the caller
   * only subscribes.
   */
  start(runId: string, record: RunPatch): { stream: RunEventStream; isNew: boolean } {
    const known = this.get(runId) ?? this.replay(runId, '', record.runtimeMode);
    if (known) return { stream: known, isNew: false };
    ignoreWriteFailure(() => this.#store.upsertRun(runId, { status: 'starting', ...record }));
    return { stream: this.#add(runId, record.appId ?? ''), isNew: true };
  }

  /** Goes on with the stream of a run that another one with its id has taken over from. */
  takeOver(runId: string, record: RunPatch): RunEventStream {
    ignoreWriteFailure(() => this.#store.upsertRun(runId, { status: 'starting', ...record }));
    return this.#add(runId, record.appId ?? '', this.#store.readEvents(runId));
  }

  /** The record of a run. One that an earlier server left running is marked as interrupted first. */
  readSettledRun(runId: string): AuthoringRunRecord | undefined {
    const run = this.#store.readRun(runId);
    const isLost =
      run && !this.get(runId) && !isTerminalRun(run) && run.status !== 'failed_recoverable';
    if (!isLost) return run;
    ignoreWriteFailure(() => this.#store.markProcessLost(runId, SERVER_RESTARTED_REASON));
    return this.#store.readRun(runId);
  }

  /** Rebuilds a closed stream from the store. Undefined for an unknown run, or one of another app. */
  replay(runId: string, appId: string, runtimeMode?: RuntimeMode): RunEventStream | undefined {
    const run = this.readSettledRun(runId);
    if (!run || !belongsTo(run, appId)) return undefined;
    const stream = this.#add(runId, run.appId || appId, this.#store.readEvents(runId));
    if (!isTerminalRun(run)) {
      const notice = {
        kind: 'authoring_run_recoverable',
        runtimeMode: runtimeMode ?? run.runtimeMode ?? 'sdk',
        status: 'failed_recoverable',
        reason: run.recoverableReason ?? SERVER_RESTARTED_REASON,
        message: '创建/编辑进程已断开，历史事件已恢复；可继续发送消息让同一会话尝试恢复。',
      } as const;
      stream.append('health_event', notice);
      stream.append('recoverable', notice);
    }
    stream.close();
    return stream;
  }

  #add(runId: string, appId: string, records: RunEventRecord[] = []): RunEventStream {
    const remove = () => this.get(runId) === stream && this.#streams.delete(runId);
    const onClose = () => void setTimeout(remove, cleanupDelayMs).unref();
    const stream: RunEventStream = new RunEventStream({
      runId,
      appId,
      records,
      onClose,
      store: this.#store,
    });
    this.#streams.set(runId, stream);
    return stream;
  }
}

function belongsTo(run: AuthoringRunRecord, appId: string): boolean {
  return !appId || !run.appId || [run.appId, run.draftAppId, run.targetAppId].includes(appId);
}

/** A full disk must not keep a run's events from its readers. */
function ignoreWriteFailure(write: () => unknown): void {
  try {
    write();
  } catch (error) {
    console.warn(`[desktop-sdk-iframe] run record not stored: ${messageOf(error)}`);
  }
}
