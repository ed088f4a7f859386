// The lasting record of each verdict on a planned run. A capsule is never changed once written.
import { createHash, type Hash } from 'node:crypto';
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { replaceFileSync } from '@kivostrell/node-kit/atomic-write';
import { appendJsonLine } from '@kivostrell/node-kit/json-lines';
import type { DeliveryLedger } from '../../contracts/authoring/delivery-ledger.ts';
import { isSafeId } from '../../contracts/authoring/ids.ts';
import type { AuthoringPlan, TodoSummary } from '../../contracts/authoring/plan.ts';
import { toReverseDnsAppId } from '../../contracts/package/app-id.ts';
import { recordOf } from '../../contracts/records.ts';
import type { CapabilityGateResult } from './capability-gate.ts';
import { listOf, readJsonOrNull } from './values.ts';

export interface CapsuleInput {
  runId: string;
  appId: string;
  status: 'passed' | 'failed';
  reason?: string | null | undefined;
  gates?: DeliveryLedger['gates'] | null | undefined;
  installedDir?: string | null | undefined;
  approvedPlan?: AuthoringPlan | null | undefined;
  todoSummary?: TodoSummary | null | undefined;
  capabilityResult?: CapabilityGateResult | null | undefined;
  /** Normally the result of the final runtime evidence gate. */
  runtimeEvidence?: object | null | undefined;
  verifierRefs?: unknown[];
}

export type EvidenceCapsule = ReturnType<EvidenceCapsuleStore['writeCapsule']>['capsule'];

export class EvidenceCapsuleStore {
  readonly #capsulesDir: string;
  readonly #appDataRoot: string;

  constructor({ root, appDataRoot }: { root: string; appDataRoot: string }) {
    this.#capsulesDir = join(root, 'evidence-capsules');
    this.#appDataRoot = appDataRoot;
  }

  /** `ref` is the capsule's path. Unreadable app files give null hashes; a failed write throws. */
  writeCapsule(input: CapsuleInput) {
    const { runId, appId, status, installedDir = null } = input;
    const { folder, capsuleId, ref } = this.#findFreeName(isSafeId(runId) ? runId : 'no-run');
    const ts = new Date().toISOString();
    const capsule = {
      schemaVersion: 1,
      capsuleId,
      ts,
      source: 'sdk-iframe',
      type: 'evidence_capsule',
      runId,
      appId,
      status,
      reason: input.reason ?? null,
      gates: input.gates ?? null,
      artifactHash: installedDir ? hashFile(join(installedDir, 'index.html')) : null,
      manifestHash: installedDir ? hashFile(join(installedDir, 'manifest.json')) : null,
      approvedPlan: input.approvedPlan ? identifyPlan(input.approvedPlan) : null,
      todoSummary: input.todoSummary ?? null,
      capabilityResult: input.capabilityResult ?? null,
      branchState: this.buildBranchState(appId, installedDir),
      ...summarizeRuntimeEvidence(input.runtimeEvidence),
      verifierRefs: input.verifierRefs ?? [],
    };
    replaceFileSync(ref, `${JSON.stringify(capsule, null, 2)}\n`);
    appendJsonLine(join(folder, 'index.jsonl'), { capsuleId, file: ref, status, ts, appId });
    return { ref, capsule };
  }

  buildBranchState(appId: string, installedDir: string | null = null) {
    const id = isSafeId(appId) ? appId : 'no-app';
    const own = join(this.#appDataRoot, id);
    // The desktop installs a draft under the full form of its id.
    const container = existsSync(own) ? own : join(this.#appDataRoot, toReverseDnsAppId(id) ?? id);
    const meta = readJsonOrNull(container, 'meta.json');
    return {
      container,
      installedDir,
      meta: meta && {
        hasMain: meta.hasMain === true,
        branchBaseAt: meta.branchBaseAt ?? null,
        inProgressOp: meta.in_progress_op ?? null,
      },
      mainHash: hashDir(join(container, 'main')),
      branchHash: hashDir(join(container, 'branch')),
      installedHash: installedDir ? hashDir(installedDir) : null,
    };
  }

  /** A second capsule within one millisecond takes the next one. */
  #findFreeName(runId: string) {
    const folder = join(this.#capsulesDir, runId);
    for (let time = Date.now(); ; time++) {
      const capsuleId = `${runId}-${time}`;
      const ref = join(folder, `${capsuleId}.json`);
      if (!existsSync(ref)) return { folder, capsuleId, ref };
    }
  }
}

function identifyPlan({ planId, revision, op, appId, branchBaseAt }: AuthoringPlan) {
  return { planId, revision, op, appId, branchBaseAt };
}

function summarizeRuntimeEvidence(evidence: CapsuleInput['runtimeEvidence']) {
  if (!evidence) return { visualRuntimeRefs: [], runtimeEvidenceSummary: null };
  const { ok, refs, blockers, runtimeEvidence } = recordOf(evidence);
  const nested = recordOf(runtimeEvidence);
  return {
    visualRuntimeRefs: listOf(nested.refs ?? refs),
    runtimeEvidenceSummary: {
      ok,
      blockers: listOf(blockers ?? nested.blockers),
      hasRuntimeEvidence: Boolean(runtimeEvidence),
    },
  };
}

const hashFile = (path: string) => digest((hash) => hash.update(readFileSync(path)));
const hashDir = (root: string) => digest((hash) => addFolder(hash, root, ''));

function addFolder(hash: Hash, root: string, folder: string): void {
  const entries = readdirSync(join(root, folder), { withFileTypes: true });
  for (const entry of entries.sort((a, b) => a.name.localeCompare(b.name, 'en'))) {
    const path = join(folder, entry.name);
    if (entry.isDirectory()) addFolder(hash, root, path);
    else if (entry.isFile()) hash.update(path).update(readFileSync(join(root, path)));
  }
}

/** Null if the content cannot be read. */
function digest(addContent: (hash: Hash) => void): string | null {
  try {
    const hash = createHash('sha256');
    addContent(hash);
    return hash.digest('hex');
  } catch {
    return null;
  }
}
