// The last check of a planned run: the installed app must show no blocker and lack no critical evidence.
import { recordOf } from '../../contracts/records.ts';
import { listQuestions } from '../../contracts/self-test/verdict.ts';
import { createTranslator, defineTexts, type Locale } from '../../contracts/texts/translator.ts';
import { diagnosticLines, type RunReporting, reportHealth } from '../runs/reporting.ts';
import type { SandboxObservation, VisualEvidence } from './sandbox-observer.ts';

type SandboxEvidence = Pick<SandboxObservation, 'blockers' | 'traces' | 'evidenceMissing'>;
type CollectionReason = 'final_before_done' | 'final_after_visual_repair';

interface Findings<Visual, Sandbox> {
  visualEvidence: Visual;
  sandboxEvidence: Sandbox;
  blockers: string[];
  missingCriticalEvidence: string[];
  /** What only the app's author can judge. */
  questions: string[];
}

interface RuntimeEvidenceRepairRequest<Visual = VisualEvidence, Sandbox = SandboxObservation>
  extends Findings<Visual, Sandbox> {
  /** The attempt that failed. */
  attempt: number;
}

interface FinalGateInput<Visual, Sandbox> extends RunReporting {
  /** The language of the final message. */
  locale: Locale;
  /** The number of collections, the first included. */
  maxAttempts?: number;
  collectVisualRuntimeEvidence(reason: CollectionReason, attempt: number): Promise<Visual>;
  collectSandboxEvidence(
    reason: CollectionReason,
    attempt: number,
    visualEvidence: Visual,
  ): Promise<Sandbox>;
  criticalSandboxEvidenceMissing(sandboxEvidence: Sandbox): string[];
  /** Without it, the first failure is final. */
  canRepair?(): boolean;
  /** False if the agent has left the app as it is, which answers all questions. */
  onRepair?(request: RuntimeEvidenceRepairRequest<Visual, Sandbox>): Promise<boolean>;
}

type RuntimeEvidenceSummary = NonNullable<ReturnType<typeof createRuntimeEvidenceSummary>>;

/** The findings are those of the last collection. */
interface FinalRuntimeEvidenceGateResult<Visual = VisualEvidence, Sandbox = SandboxObservation>
  extends Findings<Visual | null, Sandbox | null> {
  ok: boolean;
  attempts: number;
  message?: string;
  runtimeEvidence: RuntimeEvidenceSummary | null;
  /** The ids of what the app's author has been asked to decide. */
  asked: string[];
}

/** When it gives up, the caller ends the run. An exception from a hook reaches the caller. */
export async function runFinalRuntimeEvidenceGate<
  Visual extends VisualEvidence | null,
  Sandbox extends SandboxEvidence | null,
>(run: FinalGateInput<Visual, Sandbox>): Promise<FinalRuntimeEvidenceGateResult<Visual, Sandbox>> {
  const { maxAttempts = 2 } = run;
  const asked: string[] = [];
  for (let attempt = 1; attempt <= maxAttempts; attempt++) {
    const reason = attempt === 1 ? 'final_before_done' : 'final_after_visual_repair';
    const visualEvidence = await run.collectVisualRuntimeEvidence(reason, attempt);
    const sandboxEvidence = await run.collectSandboxEvidence(reason, attempt, visualEvidence);
    const blockers = [visualEvidence, sandboxEvidence]
      .flatMap((evidence) => evidence?.blockers ?? [])
      .filter(Boolean);
    const missingCriticalEvidence = run.criticalSandboxEvidenceMissing(sandboxEvidence);
    const { misses = [], doubts = [], open = [] } = visualEvidence?.questions ?? {};
    const canRepair = attempt < maxAttempts && run.canRepair?.() === true;
    // Nobody would answer a doubt after the last repair.
    const questions = canRepair ? listQuestions({ misses, doubts }, asked) : misses;
    const certain = { blockers, missingCriticalEvidence };
    const findings = { visualEvidence, sandboxEvidence, ...certain, questions };
    const runtimeEvidence = createRuntimeEvidenceSummary(visualEvidence, sandboxEvidence);
    const result = { attempts: attempt, ...findings, runtimeEvidence, asked };
    const hasFailed = blockers.length + missingCriticalEvidence.length > 0;
    if (!hasFailed && questions.length === 0) return { ok: true, ...result };

    const failure = { attempt, ...findings };
    reportBlocked(run, failure);
    if (!canRepair) {
      const message = giveUp(run, failure);
      return { ok: false, message, ...result, blockers: [...blockers, ...questions] };
    }
    const hasChanged = await run.onRepair?.(failure);
    asked.push(...open);
    if (!hasFailed && hasChanged === false) return { ok: true, ...result };
  }
  const nothing = { visualEvidence: null, sandboxEvidence: null, runtimeEvidence: null };
  return {
    ok: false,
    attempts: maxAttempts,
    blockers: [],
    missingCriticalEvidence: [],
    questions: [],
    asked,
    ...nothing,
  };
}

function createRuntimeEvidenceSummary(
  visual: VisualEvidence | null,
  sandbox: SandboxEvidence | null,
) {
  if (!visual) return null;
  const isOk = (record: unknown) => recordOf(record).ok === true;
  return {
    blockerCount: visual.blockers.length,
    logsOk: isOk(visual.logs),
    inspectOk: isOk(visual.inspect),
    domOk: isOk(visual.dom),
    screenshotOk: isOk(visual.screenshot),
    sandboxBlockerCount: sandbox?.blockers.length ?? 0,
    sandboxTraceCount: sandbox?.traces.length ?? 0,
    evidenceMissing: sandbox?.evidenceMissing ?? [],
  };
}

type Failure = RuntimeEvidenceRepairRequest<unknown, unknown>;

function reportBlocked(run: RunReporting, failure: Failure): void {
  const { attempt, blockers, missingCriticalEvidence, questions } = failure;
  const missing = missingCriticalEvidence.join(', ');
  run.recordFailure?.({
    source: 'sdk-server',
    kind: missing ? 'sandbox_runtime_evidence' : 'visual_runtime_evidence',
    gate: 'runtime_interaction',
    state: 'failed',
    reason: [...blockers, ...questions]
      .slice(0, 4)
      .concat(missing ? `missing evidence: ${missing}` : [])
      .join(' | '),
  });
  reportHealth(run, 'visual_runtime_evidence_blocked_done', {
    attempt,
    blockers: [...blockers, ...questions].slice(0, 8),
    missingCriticalEvidence,
  });
}

const texts = defineTexts({
  evidenceMissing: {
    en: 'The app is installed, but its test in the sandbox was incomplete: {list}',
    zh: '应用已安装，但沙箱观测证据不完整：{list}',
  },
  errorsLeft: {
    en: 'The app is installed, but still shows errors: {list}',
    zh: '应用已安装，但运行界面仍有错误证据：{list}',
  },
  separator: { en: '; ', zh: '；' },
});

/** Returns the message that the user gets. */
function giveUp(run: RunReporting & { locale: Locale }, failure: Failure): string {
  const { attempt, missingCriticalEvidence, questions } = failure;
  const blockers = [...failure.blockers, ...questions];
  const t = createTranslator({ texts }, () => run.locale);
  const listed = (items: string[]) => ({ list: items.join(t('texts.separator')) });
  const message =
    missingCriticalEvidence.length > 0
      ? t('texts.evidenceMissing', listed(missingCriticalEvidence))
      : t('texts.errorsLeft', listed([...new Set(blockers)].slice(0, 3)));
  const excerpt = (evidence: unknown) => JSON.stringify(evidence ?? null).slice(0, 3000);
  run.uploadDiagnostic?.({
    appId: run.appId,
    code: 'visual_runtime_evidence_failed',
    message,
    diagnostic: diagnosticLines({
      runId: run.runId,
      attempt,
      blockers: blockers.join(' | '),
      missingCriticalEvidence: missingCriticalEvidence.join(', '),
      evidence: excerpt(failure.visualEvidence),
      sandbox: excerpt(failure.sandboxEvidence),
    }),
  });
  return message;
}
