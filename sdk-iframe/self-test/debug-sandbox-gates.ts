// Collects evidence from an installed app's live page, and names the defects that block its run.
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { type CliBridgeResult, callBridge } from '../../contracts/cli-bridge/client.ts';
import { estimateSandboxInteractTimeoutMs } from '../../contracts/cli-bridge/interaction-budget.ts';
import type { DebugRecord } from '../../contracts/cli-bridge/messages.ts';
import type { BridgeCalls, BridgeRouteName } from '../../contracts/cli-bridge/routes.ts';
import type { InteractionStep } from '../../contracts/cli-bridge/runtime.ts';
import type { InspectResult } from '../../contracts/debug/inspect.ts';
import { readJsonRecord } from '../../contracts/package/app-dir-reader.ts';
import type { Locale } from '../../contracts/texts/translator.ts';
import { readStagedEntryHtml } from '../workspace/entry-page.ts';
import { appArtifactDir } from './artifacts.ts';
import { formControlBlockers } from './control-blockers.ts';
import { type FunctionalEvidence, runFunctionalTest } from './functional-test.ts';
import { buildNonMutatingSteps } from './interaction-plan.ts';
import { sandboxInteractBlockers, summarizeSandboxInteract } from './interaction-summary.ts';
import { missingCapabilityBlockers, runtimeErrorBlockers } from './log-blockers.ts';
import { collectMatchingStrings, collectPendingStatusStrings } from './text-blockers.ts';
import { createSelfTestTranslator, type SelfTestTranslator } from './texts.ts';
import { inspectThemeContract, type ThemeContractReport } from './theme-contract.ts';
import { buildVisualProbeScript, type VisualProbeSnapshot } from './visual-probe.ts';

const DEFAULT_WAIT_MS = 2_500;
const CALL_TIMEOUT_MS = 20_000;
/** Longer than the desktop's own, so that its timeout response arrives first. */
const INTERACTION_GRACE_MS = 45_000;
const LOG_TAIL = 200;

interface DebugSandboxGatesOptions {
  send?(name: 'health_event', payload: { kind: string; runId: string; appId: string }): void;
  callBridge?: typeof callBridge;
  /** The length of each wait for the app to react. */
  waitMs?: number;
  /** Without a functional input, still type into a field or click a button. */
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
  /** When the install began, as an ISO time. Logs outlive an install; older entries don't count. */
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
  blockers: string[];
}

/** A failed call becomes part of the evidence. Only an abort makes a collection throw. */
export class DebugSandboxGates {
  readonly #options: DebugSandboxGatesOptions;
  readonly #waitMs: number;
  readonly #t: SelfTestTranslator;

  constructor(options: DebugSandboxGatesOptions = {}) {
    this.#options = options;
    this.#t = createSelfTestTranslator(options.locale ?? 'zh');
    this.#waitMs =
      options.waitMs ?? (Number(process.env.KIVOSTRELL_SELF_TEST_WAIT_MS) || DEFAULT_WAIT_MS);
  }

  /** For a repair prompt: a strict render check and a triage. Null for other kinds of failure. */
  async collectRuntimeEvidence(
    request: EvidenceRequest & { failureKind: string; attempt: number },
  ): Promise<RuntimeDebugEvidence | null> {
    const { appId, runId: run_id, attempt } = request;
    if (request.failureKind !== 'repair-runtime') return null;
    const html = readStagedEntryHtml(request.cwd);
    const facts = { debugAppId: appId, attempt };
    this.#report(request, 'debug_v3_collect_start', facts);
    const render = { step_id: 'render', type: 'validate', mode: 'render', html, profile: 'strict' };
    const check = html
      ? await this.#call(request, 'debugCheck', {
          run_id,
          actions: [{ ...render, timeout_ms: 5000 }],
          options: { stopOnError: true },
          collect: { logs_tail: 30 },
        })
      : { ok: false as const, summary: 'staged entry HTML unavailable' };
    const inspect = await this.#call(request, 'debugInspect', { run_id, preset: 'triage' });
    this.#report(request, 'debug_v3_collect_done', {
      ...facts,
      checkOk: check.ok,
      inspectOk: inspect.ok,
    });
    return { appId, attempt, check, inspect };
  }

  async collectVisualRuntimeEvidence(
    request: VisualEvidenceRequest,
  ): Promise<VisualRuntimeEvidence> {
    const visualProbe = await this.#probeWhenSettled(request);
    const inspect = await this.#call(request, 'debugInspect', { scopes: ['console', 'context'] });
    const { visibleText, consoleErrors } = readInspection(inspect);
    const functional =
      describeDeadPage(visualProbe, this.#t) ?? (await this.#interact(request, visualProbe));
    // Last, so that they include what the interaction caused.
    const readLog = (type: 'runtime-errors' | 'feedback') =>
      this.#call(request, 'logs', { type, tail: LOG_TAIL, since: request.since });
    const [logs, feedback] = [await readLog('runtime-errors'), await readLog('feedback')];

    const { interaction, functionalFailure } = functional;
    const declared = readJsonRecord(request.cwd, 'manifest.json')?.capabilities;
    const blockers = [
      ...runtimeErrorBlockers(logs.ok ? logs.json.entries : []),
      ...missingCapabilityBlockers(feedback.ok ? feedback.json.entries : [], declared),
      ...collectMatchingStrings({ inspect: consoleErrors, dom: { text: visibleText } }),
      ...(visualProbe.ok ? pageBlockers(visualProbe) : []),
      ...(interaction ? sandboxInteractBlockers(interaction) : []),
      ...(functionalFailure ? [`functional-self-test: ${functionalFailure}`] : []),
    ];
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
      blockers,
    };
  }

  /** An app that has just loaded may not have rendered yet, so a finding has to outlast one wait. */
  async #probeWhenSettled(request: EvidenceRequest): Promise<VisualProbe> {
    const first = await this.#probe(request);
    if (!first.ok || !(first.isBlank || pageBlockers(first).length > 0)) return first;
    await sleep(this.#waitMs, undefined, { signal: request.signal });
    return this.#probe(request);
  }

  async #probe(request: EvidenceRequest): Promise<VisualProbe> {
    const result = await this.#call(request, 'probe', { script: buildVisualProbeScript() });
    if (result.ok) return { ok: true, ...(result.json.value as VisualProbeSnapshot) };
    return { ok: false, status: result.status, error: result.error };
  }

  async #interact(request: VisualEvidenceRequest, probe: VisualProbe): Promise<FunctionalEvidence> {
    const controls = probe.ok ? probe.formControls : [];
    // A new app should not open with the test's entries in it.
    const isNew = request.isNewApp ?? !existsSync(join(request.appDataRoot, request.appId, 'main'));
    const interact = (steps: InteractionStep[], restoreValue = false) => {
      const input = { steps, restoreValue, rollBackIfHidden: isNew, includeScreenshot: false };
      return this.#call(
        request,
        'interact',
        input,
        estimateSandboxInteractTimeoutMs(input, INTERACTION_GRACE_MS),
      );
    };
    const { functionalInput: goal, cwd: workspace, appDataRoot, appId } = request;
    if (goal) {
      const artifactDir = appArtifactDir(appDataRoot, appId);
      return runFunctionalTest({
        goal,
        workspace,
        artifactDir,
        controls,
        waitMs: this.#waitMs,
        t: this.#t,
        interact,
      });
    }
    if (!this.#options.enableFinalActiveInteraction) return { interaction: null };
    return {
      interaction: summarizeSandboxInteract(await interact(buildNonMutatingSteps(controls), true)),
    };
  }

  async #call<Route extends BridgeRouteName>(
    { appId, signal: abort }: EvidenceRequest,
    route: Route,
    input: BridgeCalls[Route]['input'],
    timeoutMs = CALL_TIMEOUT_MS,
  ) {
    const signal = AbortSignal.any([AbortSignal.timeout(timeoutMs), ...(abort ? [abort] : [])]);
    const result = await (this.#options.callBridge ?? callBridge)(route, { appId, input, signal });
    abort?.throwIfAborted();
    if (result.ok || !signal.aborted) return result;
    // Status 0 would blame the desktop for a page that never finishes loading.
    return { ...result, status: 408, error: `E_TIMEOUT: ${route} timed out after ${timeoutMs}ms` };
  }

  #report({ runId, appId }: EvidenceRequest, kind: string, facts: object): void {
    this.#options.send?.('health_event', { kind, runId, appId, ...facts });
  }
}

function pageBlockers(snapshot: VisualProbeSnapshot): string[] {
  const shown = [
    snapshot.visibleText,
    ...snapshot.formControls.filter(({ visible }) => visible).map(({ text }) => text),
  ];
  return [...collectPendingStatusStrings(shown), ...formControlBlockers(snapshot)];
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
  return { ...failed, functionalFailure: t('failure.hung', { error: probe.error }) };
}

function readInspection(result: CliBridgeResult<DebugRecord>) {
  const { context, console: messages } = result.ok ? (result.json as InspectResult).evidence : {};
  const errors = Array.isArray(messages) ? messages.filter(({ level }) => level === 'error') : [];
  return {
    visibleText: context && 'visibleText' in context ? context.visibleText : '',
    consoleErrors: errors.map(({ args }) => `console error: ${args.join(' ')}`),
  };
}
