// What every phase of a planned run shares: its order, its abort signal and its events. Whatever
// ends the run, exactly one end event is sent, and nothing follows it.
import type { RunEventPayloads } from '../../contracts/authoring/run-events.ts';
import type { TranscriptTurn } from '../../contracts/authoring/run-request.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { toReverseDnsAppId } from '../../contracts/package/app-id.ts';
import type { Locale } from '../../contracts/texts/translator.ts';
import { chooseApiKey, type RequestRoute } from '../model-proxy/request-route.ts';
import { createKeyMask } from '../runs/key-mask.ts';
import type { Send } from '../runs/reporting.ts';
import type { RunEventStream } from '../runs/run-event-stream.ts';
import type { RunPatch } from '../runs/run-store.ts';
import type { ServerContext } from '../server/context.ts';
import { createPlannedRunTranslator, type PlannedRunTranslator } from './texts.ts';

/** A validated request. */
export interface PlannedOrder {
  runId: string;
  locale: Locale;
  appId: string;
  supersedesAppId: string | undefined;
  cwd: string;
  prompt: string;
  existingApp: boolean;
  route: RequestRoute;
  permissionMode: string;
  transcript: TranscriptTurn[];
  localPaths: unknown;
  /** `localPaths` already has the paths in the user's own words. */
  ignoresPromptPaths: unknown;
  task:
    | { kind: 'plan' }
    | { kind: 'revise'; planId: string; feedback: string }
    | { kind: 'execute'; planId: string; token: string }
    | { kind: 'edit' };
}

export const INTENT_STALL_REASON = 'intent-stall-detected';

export class PlannedRun {
  readonly server: ServerContext;
  readonly order: PlannedOrder;
  readonly t: PlannedRunTranslator;
  readonly installedAppId: string;
  readonly startedAt = new Date().toISOString();
  /** Also aborted once the run has ended, which stops whatever it left running. */
  readonly abortController: AbortController;
  /** Resolves with the end event. */
  readonly ended: Promise<void>;
  readonly mask: ReturnType<typeof createKeyMask>;

  readonly #stream: RunEventStream;
  readonly #cleanups: (() => void)[] = [];
  #hasEnded = false;

  /** Supersedes any run of the same app. */
  constructor(server: ServerContext, order: PlannedOrder, stream: RunEventStream) {
    this.server = server;
    this.order = order;
    this.t = createPlannedRunTranslator(order.locale);
    this.#stream = stream;
    this.installedAppId = toReverseDnsAppId(order.appId) ?? order.appId;
    this.mask = createKeyMask(chooseApiKey(order.route));
    const { abortController, cleanup } = server.registry.createRunController(
      this.installedAppId,
      toReverseDnsAppId(order.supersedesAppId ?? '') ?? undefined,
      order.runId,
    );
    this.abortController = abortController;
    this.atEnd(cleanup);
    this.ended = new Promise((resolve) => this.atEnd(resolve));
    // Deferred, so that whoever aborts the run can still say why.
    this.signal.addEventListener('abort', () => queueMicrotask(() => this.#endAborted()));
  }

  get signal(): AbortSignal {
    return this.abortController.signal;
  }

  /** `done` and `error` end the run, from whichever phase or supervisor they come. */
  readonly send: Send = (event, data) => {
    if (this.#hasEnded) return;
    this.#stream.append(event, this.mask(data));
    if (event !== 'done' && event !== 'error' && event !== 'aborted') return;
    this.#hasEnded = true;
    // A recoverable error leaves the stream open.
    this.#stream.close();
    for (const cleanup of this.#cleanups) cleanup();
    this.abortController.abort('reason' in data ? data.reason : event);
  };

  readonly report = (kind: string, facts: object = {}): void =>
    this.send('health_event', { kind, ...facts });

  fail(message: string, extra: Omit<RunEventPayloads['error'], 'message'>): void {
    this.send('error', { message, ...extra });
  }

  /** Ends a run that makes no progress. Its record says so, whatever the end event makes of it. */
  giveUp(message: string, extra: Record<string, unknown> & { reason: string }): void {
    if (this.#hasEnded) return;
    this.fail(message, extra);
    this.patchRecord({ status: 'stuck', terminalReason: extra.reason });
  }

  atEnd(cleanup: () => void): void {
    if (this.#hasEnded) cleanup();
    else this.#cleanups.push(cleanup);
  }

  /** A full disk must not keep the run from ending. */
  patchRecord(patch: RunPatch): void {
    try {
      this.server.runStore.upsertRun(this.order.runId, patch);
    } catch (error) {
      console.warn(`[chat] run record not stored ${this.ids}: ${messageOf(error)}`);
    }
  }

  /** For log lines. */
  get ids(): string {
    return `appId=${this.order.appId} runId=${this.order.runId}`;
  }

  #endAborted(): void {
    const reason = String(this.signal.reason);
    this.send('aborted', { reason });
    // The event has just set the record to "aborted".
    if (reason === INTENT_STALL_REASON) {
      this.patchRecord({ status: 'stuck', terminalReason: 'intent_stall_timeout' });
    }
  }
}
