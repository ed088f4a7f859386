// Collects evidence from a copy of an installed app: the defects that block its run, and what its
// author has to decide.
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { loadAwareSignal } from '@kivostrell/node-kit/load-aware-timeout';
import { type CliBridgeResult, callBridge } from '../../contracts/cli-bridge/client.ts';
import type { DebugRecord } from '../../contracts/cli-bridge/messages.ts';
import type { BridgeCalls, BridgeRouteName } from '../../contracts/cli-bridge/routes.ts';
import type { InspectResult } from '../../contracts/debug/inspect.ts';
import { readJsonRecord } from '../../contracts/package/app-dir-reader.ts';
import { readAcceptedFindings } from '../../contracts/self-test/accepted-findings.ts';
import { TEST_TIMEOUT_MS } from '../../contracts/self-test/report.ts';
import { addDoubts, type SelfTestVerdict } from '../../contracts/self-test/verdict.ts';
import type { Locale } from '../../contracts/texts/translator.ts';
import { readStagedEntryHtml } from '../workspace/entry-page.ts';
import { listWrittenFiles } from './artifacts.ts';
import { formControlBlockers } from './control-blockers.ts';
import {
  type FunctionalEvidence,
  type FunctionalTest,
  runFunctionalTest,
} from './functional-test.ts';
import { missingCapabilityBlockers, runtimeErrorBlockers } from './log-blockers.ts';
import { collectMatchingStrings, collectPendingStatusStrings } from './text-blockers.ts';
import { createSelfTestTranslator, type SelfTestTranslator } from './texts.ts';
import { inspectThemeContract, type ThemeContractReport } from './theme-contract.ts';
import { buildVisualProbeScript, type VisualProbeSnapshot } from './visual-probe.ts';

/** How long a page that has just loaded may be blank or say that it is working. */
const MAX_SETTLE_MS = 2_500;
const POLL_MS = 100;
const CALL_TIMEOUT_MS = 20_000;
const LOG_TAIL = 200;

interface DebugSandboxGatesOptions {
  send?(name: 'health_event', payload: { kind: string; runId: string; appId: string }): void;
  callBridge?: typeof callBridge;
  /** Use the app without a functional input too. */
  enableFinalActiveInteraction?: boolean;
  /** The language of `functionalFailure`; Chinese by default. */
  locale?: Locale;
}

interface EvidenceRequest {
  /** The id under which the app is installed. */
  appId: string;
  runId: string;
  /** The run's workspace. */
  cwd: string;
  signal?: AbortSignal;
}

interface VisualEvidenceRequest extends EvidenceRequest {
  appDataRoot: string;
  /** When the app was installed, as an ISO time. Logs outlive an install; older errors don't count. */
  since?: string;
  /** The user's goal. With it, the app's main action is used for real. */
  functionalInput?: string;
  /** By default, an app is new while it has no main copy. */
  isNewApp?: boolean;
}

interface RuntimeDebugEvidence {
  appId: string;
  attempt: number;
  check: CliBridgeResult<DebugRecord> | { ok: false; summary: string };
  inspect: CliBridgeResult<DebugRecord>;
}

type VisualProbe =
  ({ ok: true } & VisualProbeSnapshot) | { ok: false; status: number; error: string };

export interface VisualRuntimeEvidence extends FunctionalEvidence {
  logs: CliBridgeResult<BridgeCalls['logs']['output']>;
  inspect: CliBridgeResult<DebugRecord>;
  dom: { ok: boolean; visibleText: string };
  visualProbe: VisualProbe;
  screenshot: { ok: true; captured: false; skipped: true; source: 'disabled' };
  themeContract: ThemeContractReport;
  /** What the copy wrote, by path in the app's files folder. It is gone with the copy. */
  writtenFiles: { path: string; size: number; mtimeMs: number }[];
  /** What is certainly wrong. */
  blockers: string[];
  /** What the app's author has to decide. */
  questions: Pick<SelfTestVerdict, 'misses' | 'doubts' | 'open'>;
}

/** A failed call becomes part of the evidence. Only an abort makes a collection throw. */
export class DebugSandboxGates {
  readonly #options: DebugSandboxGatesOptions;
  readonly #locale: Locale;
  readonly #t: SelfTestTranslator;

  constructor(options: DebugSandboxGatesOptions = {}) {
    this.#options = options;
    this.#locale = options.locale ?? 'zh';
    this.#t = createSelfTestTranslator(this.#locale);
  }

  /** For a repair prompt: a strict render check and a triage. Null for other kinds of failure. */
  async collectRuntimeEvidence(
    request: EvidenceRequest & { failureKind: string; attempt: number },
  ): Promise<RuntimeDebugEvidence | null> {
    const { appId, attempt } = request;
    if (request.failureKind !== 'repair-runtime') return null;
    const html = readStagedEntryHtml(request.cwd);
    const facts = { debugAppId: appId, attempt };
    this.#report(request, 'debug_v3_collect_start', facts);
    const { check, inspect } = await this.#onCopy(request, {}, async (copy) => ({
      check: html
        ? await this.#checkRendering(copy, html)
        : { ok: false as const, summary: 'staged entry HTML unavailable' },
      inspect: await this.#call(copy, 'debugInspect', { run_id: copy.runId, preset: 'triage' }),
    }));
    this.#report(request, 'debug_v3_collect_done', {
      ...facts,
      checkOk: check.ok,
      inspectOk: inspect.ok,
    });
    return { appId, attempt, check, inspect };
  }

  /** The user's app and data are left alone: all of it happens on a copy. */
  async collectVisualRuntimeEvidence(
    request: VisualEvidenceRequest,
  ): Promise<VisualRuntimeEvidence> {
    const { functionalInput: goal = '', appDataRoot, appId } = request;
    const isNew = request.isNewApp ?? !existsSync(join(appDataRoot, appId, 'main'));
    const input = { newAppRequest: isNew ? goal : undefined };
    const accepted = readAcceptedFindings(join(appDataRoot, appId));
    const collect = async () => {
      const ending = new AbortController();
      const { signal = ending.signal } = request;
      const other = { ...request, signal: AbortSignal.any([signal, ending.signal]) };
      const journeys = this.#call(other, 'journeys', input, TEST_TIMEOUT_MS);
      // Nobody waits for them if the page is dead.
      journeys.catch(() => {});
      try {
        return await this.#onCopy(request, input, async (copy, { artifactDir, failure }) => {
          const probe = failure ?? (await this.#probeWhenSettled(copy));
          const evidence = await this.#collect(copy, probe, artifactDir, { journeys, accepted });
          // A copy that has not opened was given more time the busier the computer was.
          return failure ? { ...evidence, hasTimedOut: false } : evidence;
        });
      } finally {
        ending.abort();
      }
    };
    const evidence = await collect();
    return evidence.hasTimedOut ? collect() : evidence;
  }

  /** Without a copy, the calls about the app itself tell what is wrong. */
  async #onCopy<Request extends EvidenceRequest, Result>(
    request: Request,
    input: BridgeCalls['openTrial']['input'],
    work: (
      copy: Request,
      facts: { artifactDir: string; failure?: Extract<VisualProbe, { ok: false }> },
    ) => Promise<Result>,
  ): Promise<Result> {
    const trial = await this.#call(request, 'openTrial', input, TEST_TIMEOUT_MS);
    if (!trial.ok) {
      const { status, error } = trial;
      return work(request, { artifactDir: '', failure: { ok: false, status, error } });
    }
    const copy = { ...request, appId: trial.json.trialId };
    try {
      return await work(copy, { artifactDir: trial.json.artifactDir });
    } finally {
      // Also after an abort.
      await this.#call({ ...copy, signal: undefined }, 'closeTrial', undefined);
    }
  }

  #checkRendering(request: EvidenceRequest, html: string) {
    const render = { step_id: 'render', type: 'validate', mode: 'render', html, profile: 'strict' };
    return this.#call(request, 'debugCheck', {
      run_id: request.runId,
      actions: [{ ...render, timeout_ms: 5000 }],
      options: { stopOnError: true },
      collect: { logs_tail: 30 },
    });
  }

  async #collect(
    request: VisualEvidenceRequest,
    visualProbe: VisualProbe,
    artifactDir: string,
    test: Pick<FunctionalTest, 'journeys' | 'accepted'>,
  ): Promise<VisualRuntimeEvidence> {
    // The page may write as it loads, and opening the copy takes no longer than this.
    const openedAt = Date.now() - TEST_TIMEOUT_MS;
    const inspect = await this.#call(request, 'debugInspect', { scopes: ['console', 'context'] });
    const { visibleText, consoleErrors } = readInspection(inspect);
    const functional =
      describeDeadPage(visualProbe, this.#t) ?? (await this.#testApp(request, artifactDir, test));
    // Last, so that they include what the interaction caused.
    const readLog = (type: 'runtime-errors' | 'feedback') =>
      this.#call(request, 'logs', { type, tail: LOG_TAIL, since: request.since });
    const [logs, feedback] = await Promise.all([readLog('runtime-errors'), readLog('feedback')]);

    const { interaction, functionalFailure, verdict } = functional;
    const { misses = [], doubts = [], passed = [], open = [] } = verdict ?? {};
    // Errors and words prove nothing where the app has done all that its author expects.
    const hasPassed = passed.length > 0 && misses.length === 0;
    const errors = runtimeErrorBlockers(logs.ok ? logs.json.entries : [], request.since);
    const declared = readJsonRecord(request.cwd, 'manifest.json')?.capabilities;
    const blockers = [
      ...(hasPassed ? [] : errors),
      ...missingCapabilityBlockers(feedback.ok ? feedback.json.entries : [], declared),
      ...(interaction && !interaction.ok && !functional.hasTimedOut
        ? [`sandbox-interact: ${interaction.error}`]
        : []),
      ...(functionalFailure ? [`functional-self-test: ${functionalFailure}`] : []),
    ];
    const hints = hasPassed
      ? errors
      : [
          ...collectMatchingStrings({ inspect: consoleErrors, dom: { text: visibleText } }),
          ...(visualProbe.ok ? pendingWork(visualProbe) : []),
        ];
    const controls = visualProbe.ok ? formControlBlockers(visualProbe) : [];
    const questions = { misses, doubts: [...doubts], open: [...open] };
    addDoubts(questions, [...hints, ...controls], test.accepted);
    this.#report(request, 'visual_runtime_evidence_collect_done', {
      blockerCount: blockers.length,
      interactionOk: interaction?.ok === true,
    });
    return {
      logs,
      inspect,
      dom: { ok: inspect.ok, visibleText },
      visualProbe,
      screenshot: { ok: true, captured: false, skipped: true, source: 'disabled' },
      themeContract: inspectThemeContract(readStagedEntryHtml(request.cwd)),
      ...functional,
      writtenFiles: await listWrittenFiles(artifactDir, openedAt),
      blockers,
      questions,
    };
  }

  /** An app that has just loaded may not have rendered yet, so a finding has to last. */
  async #probeWhenSettled(request: EvidenceRequest): Promise<VisualProbe> {
    const end = performance.now() + MAX_SETTLE_MS;
    for (;;) {
      const probe = await this.#probe(request);
      const isSettled =
        !probe.ok ||
        !(probe.isBlank || pendingWork(probe).length + formControlBlockers(probe).length > 0);
      if (isSettled || performance.now() > end) return probe;
      await sleep(POLL_MS, undefined, { signal: request.signal });
    }
  }

  async #probe(request: EvidenceRequest): Promise<VisualProbe> {
    const result = await this.#call(request, 'probe', { script: buildVisualProbeScript() });
    if (result.ok) return { ok: true, ...(result.json.value as VisualProbeSnapshot) };
    return { ok: false, status: result.status, error: result.error };
  }

  async #testApp(
    request: VisualEvidenceRequest,
    artifactDir: string,
    test: Pick<FunctionalTest, 'journeys' | 'accepted'>,
  ): Promise<FunctionalEvidence> {
    const { functionalInput: goal = '', cwd: workspace } = request;
    if (!goal && !this.#options.enableFinalActiveInteraction) return { interaction: null };
    return runFunctionalTest({
      goal,
      workspace,
      artifactDir,
      locale: this.#locale,
      t: this.#t,
      use: () => this.#call(request, 'selfTest', { goal }, TEST_TIMEOUT_MS),
      ...test,
    });
  }

  async #call<Route extends BridgeRouteName>(
    { appId, signal: abort }: EvidenceRequest,
    route: Route,
    input: BridgeCalls[Route]['input'],
    timeoutMs = CALL_TIMEOUT_MS,
  ) {
    const signal = AbortSignal.any([loadAwareSignal(timeoutMs), ...(abort ? [abort] : [])]);
    const result = await (this.#options.callBridge ?? callBridge)(route, { appId, input, signal });
    abort?.throwIfAborted();
    if (result.ok || !signal.aborted) return result;
    // Status 0 would blame the desktop for a page that never finishes loading.
    return { ...result, status: 408, error: `E_TIMEOUT: ${route} timed out` };
  }

  #report({ runId, appId }: EvidenceRequest, kind: string, facts: object): void {
    this.#options.send?.('health_event', { kind, runId, appId, ...facts });
  }
}

function pendingWork({ visibleText, formControls }: VisualProbeSnapshot): string[] {
  // The page's text may have been cut before them.
  const controls = formControls.filter(
    ({ visible, text }) => visible && !visibleText.includes(text),
  );
  return collectPendingStatusStrings([visibleText, ...controls.map(({ text }) => text)].join('\n'));
}

/** The verdict on a page that there is no point in clicking through. */
function describeDeadPage(
  probe: VisualProbe,
  t: SelfTestTranslator,
): FunctionalEvidence | undefined {
  const failed = { interaction: null, functionalRan: false, functionalSucceeded: false };
  if (probe.ok) {
    const isBlank = probe.isBlank && probe.viewport.width > 0 && probe.viewport.height > 0;
    return isBlank ? { ...failed, functionalFailure: t('failure.blank') } : undefined;
  }
  if (probe.status === 0) {
    const functionalFailure = t('failure.noDesktop', { error: probe.error });
    return { ...failed, functionalFailure, functionalFailureCategory: 'desktop_unavailable' };
  }
  if (probe.status !== 503 && !probe.error.includes('timed out')) return undefined;
  const functionalFailure = t('failure.hung', { error: probe.error });
  return { ...failed, functionalFailure, hasTimedOut: true };
}

function readInspection(result: CliBridgeResult<DebugRecord>) {
  const { context, console: messages } = result.ok ? (result.json as InspectResult).evidence : {};
  const errors = Array.isArray(messages) ? messages.filter(({ level }) => level === 'error') : [];
  return {
    visibleText: context && 'visibleText' in context ? context.visibleText : '',
    consoleErrors: errors.map(({ args }) => `console error: ${args.join(' ')}`),
  };
}
