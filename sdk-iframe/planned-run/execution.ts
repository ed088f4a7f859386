// The state of a run that writes an app. It outlives the single prompts to the agent.
import type { AuthoringPlan } from '../../contracts/authoring/plan.ts';
import { userAskedToChooseBeforeActing } from '../../contracts/authoring/request-text.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { type CapsuleInput, EvidenceCapsuleStore } from '../evidence/capsule-store.ts';
import { GateTracker } from '../gates/gate-tracker.ts';
import { collectLocalReferences, type LocalReference } from '../prompts/local-references.ts';
import { extractSourceReferenceHints } from '../prompts/source-references.ts';
import { SdkInputStream } from '../runs/input-stream.ts';
import type { Diagnostic } from '../runs/reporting.ts';
import { uploadAuthoringDiagnostic } from '../server/diagnostics.ts';
import type { InstalledAppReference } from '../server/installed-apps.ts';
import { fingerprintAppFiles } from '../supervision/authored-files.ts';
import { getEntryFingerprint, hasPlaceholderPage } from '../workspace/entry-page.ts';
import type { UnfinishedWork } from '../workspace/prepare.ts';
import type { PlannedRun } from './run.ts';
import { PlanTodos } from './todos.ts';

export type EntryFingerprint = ReturnType<typeof getEntryFingerprint>;

export class Execution {
  readonly run: PlannedRun;
  /** Null for an edit, which needs no approval. */
  readonly plan: AuthoringPlan | null;
  /** What the user asked for, in their own words. */
  readonly goal: string;
  readonly references: LocalReference[];
  /** The agent only has to offer a choice, and then to wait for it. */
  readonly isChoiceOnly: boolean;
  readonly input = new SdkInputStream();
  readonly gates: GateTracker;
  readonly todos: PlanTodos;

  /** The agent conversation that the next prompt resumes. */
  sessionId: string | null = null;
  sawAnyTool = false;
  choiceAskCardSeen = false;
  providerRetryUntilAt = 0;
  /** The latest failure of the agent or the host, for the next repair prompt. */
  lastSdkError: string | null = null;
  preparedEntryFingerprint: EntryFingerprint = null;
  unfinishedWork: UnfinishedWork | undefined;
  #preparedFiles: string | undefined;

  constructor(run: PlannedRun, plan: AuthoringPlan | null) {
    const { server, order, send } = run;
    this.run = run;
    this.plan = plan;
    this.goal = plan?.prompt || order.prompt;
    this.references = collectLocalReferences({ ...order, prompt: this.goal });
    this.isChoiceOnly = !plan && userAskedToChooseBeforeActing(order.prompt);
    const onPrepared = () => this.notePrepared();
    this.gates = new GateTracker({ ...order, store: server.ledgers, send, onPrepared });
    this.todos = new PlanTodos(server.plans, plan?.planId, order.runId, send);
  }

  /** A create becomes an edit when the prepare finds the app installed. */
  get existingApp(): boolean {
    return this.gates.ledger.existingApp;
  }

  /** An edit can be a question, or ask for what the app does already. A plan promises changes. */
  get mayStayUnchanged(): boolean {
    const { server, order } = this.run;
    return !this.plan && this.existingApp && !server.installedApps.isUnfinished(order.appId);
  }

  get installedApp(): InstalledAppReference | null {
    return this.run.server.installedApps.getInstalledAppReference(this.run.order.appId);
  }

  get hasInstalled(): boolean {
    return this.gates.ledger.gates.install.state === 'passed';
  }

  get sourceRefs(): string[] {
    return extractSourceReferenceHints(this.goal, this.references);
  }

  readEntryFingerprint(): EntryFingerprint {
    return getEntryFingerprint(this.run.server.config.draftsRoot, this.run.order.appId);
  }

  notePrepared(): void {
    this.preparedEntryFingerprint = this.readEntryFingerprint();
    // A later prepare of the same run keeps the agent's files, which must still count as its work.
    this.#preparedFiles ??= fingerprintAppFiles(this.run.order.cwd);
  }

  /** The host never delivers a template, nor what an earlier run left in the workspace. */
  readonly hasAuthoredEntry = (): boolean => {
    const { cwd } = this.run.order;
    const files = fingerprintAppFiles(cwd);
    // Once the run has installed a change, the original files are the way to take it back.
    const mayDiffer = files !== this.#preparedFiles || this.hasInstalled;
    return files !== '' && mayDiffer && !hasPlaceholderPage(cwd);
  };

  noteUnfinishedWork(work: UnfinishedWork | undefined): void {
    this.unfinishedWork = work;
    // It has never been delivered, so it counts as this run's work.
    if (work?.action === 'kept') this.#preparedFiles = '';
  }

  /** Neither this run nor a later one resumes the conversation. */
  forgetSession(): void {
    const { server, order, installedAppId } = this.run;
    this.sessionId = null;
    for (const appId of [order.appId, installedAppId]) server.sessions.clearSdkSessionId(appId);
  }

  readonly uploadDiagnostic = (report: Diagnostic): void =>
    uploadAuthoringDiagnostic(this.run.server.config, this.run.mask(report));

  /** Returns the capsule's reference. */
  writeCapsule(fields: Omit<CapsuleInput, 'runId' | 'appId'>): string {
    const { server, order, mask } = this.run;
    const { runStoreRoot: root, appDataRoot } = server.config;
    return new EvidenceCapsuleStore({ root, appDataRoot }).writeCapsule(
      mask({
        runId: order.runId,
        appId: order.appId,
        gates: this.gates.ledger.gates,
        installedDir: this.installedApp?.appDir ?? null,
        approvedPlan: this.plan,
        todoSummary: this.todos.summary,
        ...fields,
      }),
    ).ref;
  }

  /** Blocks the current todo and writes a capsule. The run must end even if the disk is full. */
  recordFailedEnd(reason: string, evidence: Partial<CapsuleInput> = {}): string | undefined {
    try {
      this.todos.blockPlanTodo(reason);
      const evidenceRef = this.writeCapsule({ status: 'failed', reason, ...evidence });
      this.run.patchRecord({ evidenceRef });
      return evidenceRef;
    } catch (error) {
      console.warn(`[chat] failure evidence not stored ${this.run.ids}: ${messageOf(error)}`);
      return undefined;
    }
  }
}
