// Runs the same fixtures as planned runs ("sdk") and as orchestrator runs ("cli"), and compares them.
import { messageOf } from '../../contracts/message-of.ts';

interface Fixture {
  name: string;
  id?: string;
  category?: string;
}

type Probe = 'screenshot' | 'dom' | 'logs' | 'bridge';

type RuntimeEvidence = Partial<Record<`${Probe}Ok`, boolean> & Record<Probe, { ok?: boolean }>> & {
  blockerCount?: number;
  sandboxBlockerCount?: number;
  sandboxTraceCount?: number;
  evidenceMissing?: string[];
};

export interface RunResult {
  ok?: boolean;
  previewReadyMs?: number;
  firstPreviewMs?: number;
  repairCount?: number;
  repairs?: number;
  failedGate?: string;
  failureGate?: string;
  recoverable?: boolean;
  runtimeEvidence?: RuntimeEvidence;
  interactionPath?: {
    required?: boolean;
    passed?: boolean;
    assertions?: number;
    assertionCount?: number;
    failedStep?: string;
  };
  error?: string;
}

type Runner<Case> = (fixture: Case) => RunResult | Promise<RunResult>;
type Run = ReturnType<typeof normalizeRun>;

interface HarnessOptions<Case> {
  runSdkCandidate: Runner<Case>;
  runCliBaseline: Runner<Case>;
  now?(): number;
}

export class SdkCliComparisonHarness<Case extends Fixture> {
  readonly #options: Required<HarnessOptions<Case>>;

  constructor(options: HarnessOptions<Case>) {
    this.#options = { now: Date.now, ...options };
  }

  /** One run at a time, so that none slows another down. */
  async runFixtures(cases: readonly Case[]) {
    const fixtures = [];
    for (const fixture of cases) fixtures.push(await this.runFixture(fixture));
    const sdkRuns = fixtures.map(({ sdk }) => sdk);
    const paths = sdkRuns.map((run) => run.interactionPath).filter(({ required }) => required);
    const summary = {
      count: fixtures.length,
      sdk: {
        ...summarize(sdkRuns),
        runtimeEvidenceCoverage: mean(sdkRuns.map((run) => run.runtimeEvidence.collected)) ?? 0,
        interactionPathPassRate: mean(paths.map(({ passed }) => passed === true)),
      },
      cli: summarize(fixtures.map(({ cli }) => cli)),
      sdkBetter: fixtures.filter(({ verdict }) => verdict === 'sdk-better').length,
      cliBetter: fixtures.filter(({ verdict }) => verdict === 'cli-better').length,
    };
    const generatedAt = new Date(this.#options.now()).toISOString();
    return { schema: 'kivostrell.sdk-cli-comparison.v1', generatedAt, fixtures, summary };
  }

  /** The verdict compares nothing but success. */
  async runFixture(fixture: Case) {
    const { name, id = name, category = null } = fixture;
    const sdk = await this.#time(this.#options.runSdkCandidate, fixture);
    const cli = await this.#time(this.#options.runCliBaseline, fixture);
    const verdict = sdk.ok === cli.ok ? 'same' : sdk.ok ? 'sdk-better' : 'cli-better';
    return { fixture: name, fixtureId: id, category, sdk, cli, verdict };
  }

  async #time(runner: Runner<Case>, fixture: Case): Promise<Run & { result?: RunResult }> {
    const { now } = this.#options;
    const startedAt = now();
    try {
      const result = await runner(fixture);
      return { ...normalizeRun(result ?? {}, now() - startedAt), result };
    } catch (error) {
      return normalizeRun({ error: messageOf(error) }, now() - startedAt);
    }
  }
}

function normalizeRun(result: RunResult, durationMs: number) {
  const { runtimeEvidence: evidence, interactionPath: path } = result;
  const shows = (probe: Probe) =>
    evidence?.[`${probe}Ok`] === true || evidence?.[probe]?.ok === true;
  return {
    ok: result.ok === true,
    durationMs,
    previewReadyMs: result.previewReadyMs ?? result.firstPreviewMs ?? null,
    repairCount: result.repairCount ?? result.repairs ?? null,
    failedGate: result.failedGate || result.failureGate || null,
    recoverable: result.recoverable === true,
    runtimeEvidence: {
      collected: Boolean(evidence),
      screenshot: shows('screenshot'),
      dom: shows('dom'),
      logs: shows('logs'),
      bridge: shows('bridge') || (evidence?.sandboxTraceCount ?? 0) > 0,
      blockerCount: (evidence?.blockerCount ?? 0) + (evidence?.sandboxBlockerCount ?? 0),
      evidenceMissing: evidence?.evidenceMissing ?? [],
    },
    interactionPath: {
      required: path?.required === true,
      passed: path?.passed ?? null,
      assertions: path?.assertions ?? path?.assertionCount ?? 0,
      ...(path && { failedStep: path.failedStep ?? null }),
    },
    error: result.error ?? null,
  };
}

function summarize(runs: Run[]) {
  const failedGates: Record<string, number> = {};
  for (const { failedGate } of runs) {
    if (failedGate) failedGates[failedGate] = (failedGates[failedGate] ?? 0) + 1;
  }
  return {
    passed: runs.filter(({ ok }) => ok).length,
    successRate: mean(runs.map(({ ok }) => ok)) ?? 0,
    averageDurationMs: mean(runs.map(({ durationMs }) => durationMs)),
    failedGates,
    totalRepairs: runs.reduce((sum, { repairCount }) => sum + (repairCount ?? 0), 0),
  };
}

/** Of booleans, the share that is true. Null without values. */
function mean(values: (number | boolean)[]): number | null {
  const sum = values.reduce<number>((total, value) => total + Number(value), 0);
  return values.length > 0 ? sum / values.length : null;
}
