// Gives the agent a repair prompt while delivery gates are missing, a bounded number of times.
import { diagnosticLines, type RunReporting, reportHealth } from '../runs/reporting.ts';
import type { InstalledAppReference } from '../server/installed-apps.ts';

interface FailureState<Kind> {
  missingGates: string[];
  failureKind: Kind;
  failureFingerprint: string;
}

interface RepairPromptInput<Kind = string, Failure = unknown> extends FailureState<Kind> {
  appId: string;
  runId: string;
  installedAppReference: InstalledAppReference | null;
  existingAppOverride: boolean;
  lastError: string | null;
  failureEvents: readonly Failure[];
  debugEvidence: unknown;
  sandboxStateCapsule: string;
}

interface AutoRepairOptions<Kind, Failure, Sandbox> extends RunReporting {
  installedAppReference: InstalledAppReference | null;
  existingApp: boolean;
  maxAttempts?: number;
  hasMissingGates(): boolean;
  getMissingGates(): string[];
  isAborted(): boolean;
  getFailureKind(missingGates: string[]): Kind;
  getFailureFingerprint(missingGates: string[]): string;
  getLatestFailure?(): unknown;
  getRecentFailures?(): readonly Failure[];
  getLastSdkError?(): string | null | undefined;
  collectRuntimeDebugEvidence(failureKind: Kind, attempt: number): Promise<unknown>;
  collectSandboxEvidence(label: string, attempt: number, visualEvidence: null): Promise<Sandbox>;
  formatSandboxStateCapsule(evidence: Sandbox): string;
  createRepairPrompt(input: RepairPromptInput<Kind, Failure>): string;
  /** Resolves when the attempt has ended. */
  runSdkPrompt(prompt: string, attemptLabel: string): Promise<unknown>;
  afterRepairAttempt?(repair: FailureState<Kind> & { attempt: number }): unknown;
  sendPreviewIfReady?(): void;
}

interface AutoRepairResult {
  attempts: number;
  lastRepairFingerprint: string | null;
  /** How many passes in a row before the last one had its fingerprint. */
  sameRepairFingerprintHits: number;
  remainingGates: string[];
}

/** A failure that two repairs left unchanged gets no third. */
const maxRepeats = 2;

export async function runAutoRepairLoop<Kind extends string, Failure, Sandbox>(
  run: AutoRepairOptions<Kind, Failure, Sandbox>,
): Promise<AutoRepairResult> {
  let attempts = 0;
  let lastFingerprint: string | null = null;
  let repeats = 0;
  while (run.hasMissingGates() && attempts < (run.maxAttempts ?? 2) && !run.isAborted()) {
    const missingGates = run.getMissingGates();
    const failureKind = run.getFailureKind(missingGates);
    const failureFingerprint = run.getFailureFingerprint(missingGates);
    const state = { missingGates, failureKind, failureFingerprint };
    repeats = failureFingerprint === lastFingerprint ? repeats + 1 : 0;
    lastFingerprint = failureFingerprint;
    if (repeats >= maxRepeats) {
      reportCircuitBreak(run, state, run.getLatestFailure?.() ?? null);
      break;
    }
    await repair(run, state, ++attempts);
  }
  return {
    attempts,
    lastRepairFingerprint: lastFingerprint,
    sameRepairFingerprintHits: repeats,
    remainingGates: run.getMissingGates(),
  };
}

async function repair<Kind, Failure, Sandbox>(
  run: AutoRepairOptions<Kind, Failure, Sandbox>,
  state: FailureState<Kind>,
  attempt: number,
): Promise<void> {
  const gates = state.missingGates.join(', ');
  console.log(`[chat] auto repair ${attempt}: missing delivery gates after run: ${gates}`);
  const debugEvidence = await run.collectRuntimeDebugEvidence(state.failureKind, attempt);
  const sandboxEvidence = await run.collectSandboxEvidence(`auto_repair_${attempt}`, attempt, null);
  const lastError = run.getLastSdkError?.() ?? null;
  reportHealth(run, 'auto_repair_start', {
    attempt,
    ...state,
    latestFailure: run.getLatestFailure?.() ?? null,
    lastSdkError: lastError,
  });
  const prompt = run.createRepairPrompt({
    appId: run.appId,
    runId: run.runId,
    installedAppReference: run.installedAppReference,
    existingAppOverride: run.existingApp,
    ...state,
    lastError,
    failureEvents: run.getRecentFailures?.() ?? [],
    debugEvidence,
    sandboxStateCapsule: run.formatSandboxStateCapsule(sandboxEvidence),
  });
  await run.runSdkPrompt(prompt, `repair-${attempt}`);
  run.sendPreviewIfReady?.();
  await run.afterRepairAttempt?.({ attempt, ...state });
}

function reportCircuitBreak(
  run: RunReporting,
  state: FailureState<string>,
  latestFailure: unknown,
): void {
  const fingerprint = state.failureFingerprint.slice(0, 500);
  const missingGates = state.missingGates.join(', ');
  console.warn(`[chat] auto repair circuit break: unchanged failure fingerprint ${fingerprint}`);
  reportHealth(run, 'auto_repair_circuit_break', { ...state, latestFailure });
  run.uploadDiagnostic?.({
    appId: run.appId,
    code: 'auto_repair_circuit_break',
    message: `Auto repair failed: same failure fingerprint repeated, missing gates: ${missingGates}`,
    diagnostic: diagnosticLines({
      runId: run.runId,
      failureKind: state.failureKind,
      missingGates,
      fingerprint,
      latestFailure: JSON.stringify(latestFailure).slice(0, 1000),
    }),
  });
}
