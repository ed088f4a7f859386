// Makes a new app's branch copy its main copy. Merging an edit is the user's decision.
import { requestPromotion } from '../delivery/promotion.ts';
import type { CapsuleInput } from '../evidence/capsule-store.ts';
import type { InstalledAppReference } from '../server/installed-apps.ts';
import type { Execution } from './execution.ts';
import { VERIFIED_BY_PROMOTION } from './todos.ts';

type Stage = 'delivery_gates_passed' | 'runtime_capability_gates_passed';

export class Promotion {
  /** The copy that the run would end with now. */
  target: InstalledAppReference;
  readonly #execution: Execution;
  readonly #branch: InstalledAppReference;
  readonly #isNewApp: boolean;
  #isPromoted = false;

  constructor(execution: Execution, installed: InstalledAppReference) {
    this.#execution = execution;
    this.#branch = installed;
    this.target = installed;
    // An earlier create that failed has left only a branch copy, and this run then began as an edit.
    const { installedApps } = execution.run.server;
    this.#isNewApp = !execution.existingApp || installedApps.isUnfinished(installed.appId);
  }

  /** A repair has landed on the branch copy, and has to be promoted in its turn. */
  noteRedeploy(): void {
    this.target = this.#branch;
    this.#isPromoted = false;
  }

  /** Rejects if the run has ended, which a failed promotion also causes. */
  async promoteCreateBranch(stage: Stage, evidence: Partial<CapsuleInput> = {}): Promise<void> {
    const { run, plan, todos } = this.#execution;
    const { config, installedApps } = run.server;
    run.signal.throwIfAborted();
    if (!this.#isNewApp || this.#isPromoted) return;
    const { appId } = this.#branch;
    const planId = plan?.planId ?? null;
    run.send('app_branch_event', { type: 'create_branch_promote_started', planId, stage });
    const { runId } = run.order;
    const reply = await requestPromotion(config.discoveryPath, { appId, runId, planId });
    run.signal.throwIfAborted();
    if (reply.ok) {
      const type = 'create_branch_promote_completed';
      run.send('app_branch_event', { type, appId, stage, result: reply.json ?? null });
      todos.completeEvidenceVerifiedTodos(VERIFIED_BY_PROMOTION);
      this.#adoptMainCopy(
        installedApps.verifyInstalledInCurrentClient(appId, { preferMain: true }),
      );
    } else {
      this.#fail(stage, reply, evidence);
    }
    run.signal.throwIfAborted();
  }

  #adoptMainCopy(check: { ok: true; ref: InstalledAppReference } | { ok: false; error: string }) {
    if (check.ok) {
      this.target = check.ref;
      this.#isPromoted = true;
      return;
    }
    const message = `${check.error}. Stable main promotion completed but current-client verification failed.`;
    this.#execution.run.fail(message, { reason: 'post_promote_verify_failed' });
  }

  #fail(stage: Stage, reply: { status: number; error: string }, evidence: Partial<CapsuleInput>) {
    const { run } = this.#execution;
    const passed = stage === 'delivery_gates_passed' ? 'delivery gates' : 'gates/runtime evidence';
    const message = run.t('run.promotionFailed', { passed, reason: reply.error || 'unknown' });
    const reason = 'app_branch_promote_failed';
    const evidenceRef = this.#execution.recordFailedEnd(reason, evidence);
    run.send('app_branch_event', {
      type: 'create_branch_promote_failed',
      error: message,
      status: reply.status,
      evidenceRef,
      stage,
    });
    run.send('evidence_event', { type: 'evidence_capsule', status: 'failed', evidenceRef });
    run.fail(message, { reason, evidenceRef });
  }
}
