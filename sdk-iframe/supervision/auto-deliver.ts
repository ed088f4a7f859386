// Installs and self-tests the app on the agent's behalf: one delivery at a time, and few per run.
import type { AuthoringOp } from '../../contracts/authoring/commands.ts';
import {
  type DeliveryLedger,
  missingHardGates,
} from '../../contracts/authoring/delivery-ledger.ts';
import { parseEventJsonl, type WorkflowEvent } from '../../contracts/authoring/workflow-events.ts';
import { describeLockTimeout, type LockRetryResult } from '../children/run-cli.ts';
import { commandOutputText } from '../children/run-command.ts';
import type { KivoappAuthoringWorkflow } from '../cli-workflow/authoring-workflow.ts';
import { isHostFailure } from '../delivery/install.ts';
import { diagnosticLines, type RunReporting, reportHealth } from '../runs/reporting.ts';
import { deliveryFailureText } from './texts.ts';

interface HostAutoDeliverOptions extends RunReporting {
  /** The workspace. */
  dir: string;
  runner: Pick<KivoappAuthoringWorkflow, 'deliver'>;
  maxAttempts?: number;
  ledger?: DeliveryLedger | null | undefined;
  /** Gets the error of a failed delivery, so that the agent can repair the app. */
  inputStream?: { push(text: string): unknown } | null | undefined;
  /** Gets the error in place of the agent if no repair of the app can help. */
  onHostFailure?(error: string): void;
  /** Kills a delivery that is running. `isAborted` only keeps the next command from starting. */
  signal?: AbortSignal;
  getExistingApp?(): boolean;
  /** For an edit: whether any app file changed since the prepare. */
  hasAuthoredEntry?(): boolean;
  isDone?(): boolean;
  isAborted?(): boolean;
  getDeliverOp?(): AuthoringOp;
  forwardEvent?(event: WorkflowEvent): void;
  reconcileLedgerFromWorkspaceEvents?(reason: string): unknown;
  sendPreviewIfReady?(): void;
  onDelivered?(op: AuthoringOp): void;
  onLastError?(error: string): void;
}

export const createHostAutoDeliverController = (options: HostAutoDeliverOptions) =>
  new HostAutoDeliverController(options);

export class HostAutoDeliverController {
  readonly #run: HostAutoDeliverOptions;
  #attempts = 0;
  #inFlight: Promise<boolean> | null = null;
  #lastError: string | null = null;
  #installedAt: string | undefined;

  constructor(options: HostAutoDeliverOptions) {
    this.#run = options;
  }

  readonly getAttempts = () => this.#attempts;
  readonly hasInFlight = () => this.#inFlight !== null;
  readonly getInFlight = () => this.#inFlight;
  /** A later success does not clear it. */
  readonly getLastError = () => this.#lastError;
  /** When the copy was installed. Older log entries are about another version. */
  readonly getInstalledAt = () => this.#installedAt;

  /** False if the delivery was skipped or failed. A call during a delivery shares its outcome. */
  runHostDeliver(reason: string): Promise<boolean> {
    const run = this.#run;
    if (this.#inFlight) return this.#inFlight;
    if (this.#attempts >= (run.maxAttempts ?? 2) || this.#hasEnded()) return Promise.resolve(false);
    const isExistingApp = run.getExistingApp?.() ?? false;
    const op = run.getDeliverOp?.() ?? (isExistingApp ? 'update' : 'create');
    if (op === 'update' && isExistingApp && !run.hasAuthoredEntry?.()) {
      console.log(`[chat] host auto-deliver skipped unchanged update: ${this.#describe(reason)}`);
      reportHealth(run, 'host_auto_deliver_skipped_unchanged_update', { reason });
      return Promise.resolve(false);
    }
    this.#inFlight = this.#deliver(op, ++this.#attempts, reason).finally(() => {
      this.#inFlight = null;
    });
    return this.#inFlight;
  }

  /** Never delivers. Resolves to the gates still missing once a running delivery has finished. */
  async maybeRunHostDeliverTakeover(
    reason: string,
    missingGates = this.#missingGates(),
  ): Promise<string[]> {
    if (!this.#run.ledger || missingGates.length === 0 || this.#hasEnded()) return missingGates;
    await this.#inFlight;
    this.#run.reconcileLedgerFromWorkspaceEvents?.(`after_${reason}`);
    return this.#missingGates();
  }

  async #deliver(op: AuthoringOp, attempt: number, reason: string): Promise<boolean> {
    const run = this.#run;
    const { appId, runId, dir, signal } = run;
    const startedAt = new Date().toISOString();
    console.log(`[chat] host auto-deliver ${attempt}: op=${op} ${this.#describe(reason)}`);
    reportHealth(run, 'host_auto_deliver_start', { op, attempt, reason });
    const result = await run.runner.deliver({
      op,
      appId,
      dir,
      runId,
      signal,
      shouldAbort: run.isAborted,
      onLockWait: (wait) =>
        reportHealth(run, 'director_lock_wait', { source: 'host_auto_deliver', reason, ...wait }),
    });
    const events = parseEventJsonl(result.stdout);
    // A delivery can install the app and still fail at a later gate.
    const install = events.find(({ gate, state }) => gate === 'install' && state === 'passed');
    if (install || result.code === 0) this.#installedAt = install?.ts ?? startedAt;
    for (const event of events) run.forwardEvent?.(event);
    run.reconcileLedgerFromWorkspaceEvents?.('host_auto_deliver_result');
    if (result.code !== 0) {
      this.#reportFailure(result, attempt, reason);
      return false;
    }
    run.onDelivered?.(op);
    run.sendPreviewIfReady?.();
    if (this.#missingGates().length === 0) {
      reportHealth(run, 'host_auto_deliver_gates_complete', { reason });
    }
    return true;
  }

  #reportFailure(result: LockRetryResult, attempt: number, reason: string): void {
    const run = this.#run;
    const { lockWaitMs, lockTimedOut } = result;
    const error = lockTimedOut
      ? describeLockTimeout(result)
      : commandOutputText(result).slice(0, 4000);
    this.#lastError = error;
    run.onLastError?.(error);
    run.recordFailure?.({ source: 'sdk-server', kind: 'host_auto_deliver', reason, error });
    console.warn(`[chat] host auto-deliver failed: ${error.slice(0, 1200)}`);
    reportHealth(run, 'host_auto_deliver_failed', {
      attempt,
      reason,
      lockWaitMs,
      lockTimedOut,
      error: error.slice(0, 1200),
    });
    run.uploadDiagnostic?.({
      appId: run.appId,
      code: 'host_auto_deliver_failed',
      message: `Auto-deliver failed: ${reason}`,
      diagnostic: diagnosticLines({
        runId: run.runId,
        attempt,
        reason,
        lockTimedOut,
        error: error.slice(0, 2000),
      }),
    });
    if (run.onHostFailure && isHostFailure(result)) run.onHostFailure(error);
    else run.inputStream?.push(deliveryFailureText(error));
  }

  #missingGates(): string[] {
    return this.#run.ledger ? [...missingHardGates(this.#run.ledger)] : [];
  }

  #hasEnded(): boolean {
    return Boolean(this.#run.isDone?.() || this.#run.isAborted?.());
  }

  #describe(reason: string): string {
    return `reason=${reason} appId=${this.#run.appId} runId=${this.#run.runId}`;
  }
}
