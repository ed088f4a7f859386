// The agent only writes files. Installing them is the host's job, and this decides when it does.
import { reportsChangedApp } from '../../contracts/authoring/commands.ts';
import { alignManifestIdentityForInstall } from '../../contracts/authoring/manifest-coercion.ts';
import { parseEventJsonl } from '../../contracts/authoring/workflow-events.ts';
import { KivoappAuthoringWorkflow, type WorkflowStep } from '../cli-workflow/authoring-workflow.ts';
import { failedGates } from '../gates/failures.ts';
import { fingerprintAppFiles } from '../supervision/authored-files.ts';
import {
  createHostAutoDeliverController,
  type HostAutoDeliverController,
} from '../supervision/auto-deliver.ts';
import { hasPlaceholderPage } from '../workspace/entry-page.ts';
import type { Execution } from './execution.ts';
import { agentTexts } from './texts.ts';

/** Two for the watchdog, one after the first prompt, and two each for repairs and final repairs. */
const MAX_DELIVERIES = 7;

export class HostDelivery {
  readonly controller: HostAutoDeliverController;
  readonly #execution: Execution;
  #deliveredFiles: string | undefined;
  #isPreviewSent = false;
  #hasAskedForFiles = false;

  constructor(execution: Execution) {
    const { run, gates } = execution;
    const { appId, runId, cwd } = run.order;
    this.#execution = execution;
    this.controller = createHostAutoDeliverController({
      appId,
      runId,
      dir: cwd,
      runner: { deliver: (step) => this.#deliver(step) },
      maxAttempts: MAX_DELIVERIES,
      ledger: gates.ledger,
      inputStream: execution.input,
      getExistingApp: () => execution.existingApp,
      // A second create of an installed id would be refused.
      getDeliverOp: () => (execution.existingApp || execution.hasInstalled ? 'update' : 'create'),
      hasAuthoredEntry: this.#hasFilesToDeliver,
      // A stop lets a running delivery finish; only the server's end kills it.
      signal: run.server.shutdown.signal,
      isAborted: () => run.signal.aborted,
      forwardEvent: gates.forwardKivostrellEvent,
      reconcileLedgerFromWorkspaceEvents: gates.reconcileLedgerFromWorkspaceEvents,
      sendPreviewIfReady: this.sendPreviewCandidate,
      onLastError: (error) => (execution.lastSdkError = error),
      onHostFailure: (error) => this.#endRun(error),
      send: run.send,
      recordFailure: gates.recordFailure,
      uploadDiagnostic: execution.uploadDiagnostic,
    });
  }

  /** Once per run. A preview never counts as a delivery. */
  readonly sendPreviewCandidate = (): void => {
    if (this.#isPreviewSent || !this.#execution.hasInstalled) return;
    const { server, order, send } = this.#execution.run;
    const candidate = server.installedApps.getPreviewCandidate(order.appId);
    if (!candidate) return;
    this.#isPreviewSent = true;
    send('preview_candidate', candidate);
    send('app_preview_ready', candidate);
  };

  async runHostDeliveryForAuthoredChanges(reason: string): Promise<void> {
    const execution = this.#execution;
    const { run, gates } = execution;
    // The watchdog's delivery may be of older files, so it cannot stand in for this one.
    await this.controller.getInFlight();
    run.signal.throwIfAborted();
    gates.reconcileLedgerFromWorkspaceEvents(`before_host_delivery_${reason}`);
    if (gates.isComplete) return;
    if (!this.#hasFilesToDeliver()) {
      this.#hasAskedForFiles = true;
      execution.lastSdkError = agentTexts.nothingWritten;
      return;
    }
    // The same files would fail again.
    const hasChanges = fingerprintAppFiles(run.order.cwd) !== this.#deliveredFiles;
    if (failedGates(gates.ledger).length > 0 && !hasChanges) return;

    const step = execution.existingApp ? 'update' : 'deliver';
    gates.emitProgressPhase('build', step, `host_delivery_${reason}`);
    await this.controller.runHostDeliver(reason);
    gates.reconcileLedgerFromWorkspaceEvents(`after_host_delivery_${reason}`);
  }

  /** Delivers what a follow-up changed after the last delivery had begun. False if that fails. */
  async deliverLateFollowUp(): Promise<boolean> {
    const { run, input } = this.#execution;
    if (input.lastUserInputAt === 0) return true;
    if (fingerprintAppFiles(run.order.cwd) === this.#deliveredFiles) return true;
    return this.controller.runHostDeliver('late_follow_up');
  }

  /**
   * An interrupted run can leave a new app complete, or even installed, but without its main copy.
   * The agent of the next run then has nothing to write, and is believed when it says so for the
   * second time.
   */
  readonly #hasFilesToDeliver = (): boolean => {
    const { run, hasAuthoredEntry } = this.#execution;
    const { appId, cwd } = run.order;
    if (hasAuthoredEntry()) return true;
    const isUnfinished = run.server.installedApps.isUnfinished(appId);
    return this.#hasAskedForFiles && isUnfinished && !hasPlaceholderPage(cwd);
  };

  /** Further prompts would only cost the user money. */
  #endRun(detail: string): void {
    const { run } = this.#execution;
    if (run.signal.aborted) return;
    const reason = 'host_delivery_failed';
    const evidenceRef = this.#execution.recordFailedEnd(reason);
    const [cause = detail] = /Error \[E_.*/.exec(detail) ?? [];
    const text = reportsChangedApp(detail)
      ? run.t('run.appChanged')
      : run.t('run.notInstalled', { reason: cause });
    run.fail(text, { reason, detail, evidenceRef });
  }

  #deliver(step: WorkflowStep) {
    const { server, installedAppId } = this.#execution.run;
    alignManifestIdentityForInstall(step.dir, installedAppId);
    this.#deliveredFiles = fingerprintAppFiles(step.dir);
    // The gates and the preview show as they come, not only when the command has ended.
    const onOutput = (stdout: string) => {
      for (const event of parseEventJsonl(stdout))
        this.#execution.gates.forwardKivostrellEvent(event);
      this.sendPreviewCandidate();
    };
    return new KivoappAuthoringWorkflow(server.config).deliver({ ...step, onOutput });
  }
}
