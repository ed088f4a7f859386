// Watches one attempt of a run for stalls, and takes at most one action per tick. It ends nothing
// itself. Its counts belong to the attempt; the flags behind the setters belong to the whole run.
import { messageOf } from '../../contracts/message-of.ts';
import type { ProgressStep } from '../gates/texts.ts';
import { reportHealth, type Send } from '../runs/reporting.ts';
import type { HostAutoDeliverController } from './auto-deliver.ts';
import { NUDGE_TEXT, REACTIVATION_TEXT } from './texts.ts';

interface IntentStall {
  stallMs: number;
  activeAt: number;
  nextActionEmittedAt: number;
  lastMsgAt: number;
}

export interface WatchdogOptions<Fingerprint> {
  attemptLabel: string;
  attemptStartedAt: number;
  appId: string;
  runId: string;
  /** The run only offers the user a choice among proposals. */
  choiceOnlyRun: boolean;
  inputStream?: { awaitingInteractiveAsk: boolean; push(text: string): unknown } | null | undefined;
  hostAutoDeliver: Pick<
    HostAutoDeliverController,
    'hasInFlight' | 'getAttempts' | 'runHostDeliver'
  >;

  intervalMs: number;
  /** From an announced next action to the first tool use or message. */
  intentStallMs?: number;
  /** A hard stall: nothing authored after this long, and the agent silent for `fallbackSilenceMs`. */
  fallbackMs: number;
  fallbackSilenceMs?: number;
  /** How long the entry page and the agent must be quiet before the host delivers. */
  autoDeliverGraceMs?: number;
  /** After a hard stall: the silence before a reactivation, and the one that ends the run. */
  silenceMs: number;
  silenceTerminalMs: number;
  nudgeMs: number;

  getDoneSent(): boolean;
  isAborted(): boolean;
  getChoiceAskCardSeen(): boolean;
  getAwaitingUserInput?(): boolean;
  getSawAnyTool(): boolean;
  getHasEmittedNextAction?(): boolean;
  getNextActionEmittedAt?(): number;
  getProviderRetryUntilAt?(): number;
  getLastMsgAt(): number;
  getLastUserInputAt?(): number;
  getMissingGates(): string[];
  getPreviewCandidate(appId: string): object | null;
  hasAuthoredEntry(): boolean;
  getEntryFingerprint(appId: string): Fingerprint | null;
  getBaselineEntryFingerprint(): Fingerprint | null;
  sameEntryFingerprint(first: Fingerprint | null, second: Fingerprint | null): boolean;

  getStuckDispatched?(): boolean;
  setStuckDispatched?(isDispatched: boolean): void;
  getAuthoredEntryFirstSeenAt(): number;
  setAuthoredEntryFirstSeenAt(time: number): void;
  getAuthoredEntryLastFingerprint(): Fingerprint | null;
  setAuthoredEntryLastFingerprint(fingerprint: Fingerprint | null): void;
  getHostFallbackAuthoringInFlight(): boolean;
  setHostFallbackAuthoringInFlight(isInFlight: boolean): void;
  getHostFallbackAuthoringBlocked(): boolean;
  setHostFallbackAuthoringBlocked(isBlocked: boolean): void;

  onIntentStall?(stall: IntentStall): unknown;
  onFallbackAuthoringBlocked(stall: { elapsed: number; missingGates: string[] }): unknown;
  sendAuthoringStall(reason: string, missingGates: string[], elapsedMs: number): unknown;
  emitProgressPhase(phase: 'build', step: ProgressStep, reason: string): void;
  send: Send;
}

interface Tick {
  now: number;
  /** Since the attempt began, or since the user's latest input. */
  elapsedMs: number;
  agentSilenceMs: number;
  missingGates: string[];
}

const maxNudges = 4;
/** A tick that is later than this tells that the computer has slept. */
const sleepMs = 60_000;
/** Counts the deliveries of every caller. The later ones are left to the repair loops. */
const maxDeliveries = 2;

/** Stop it with `clearInterval`. */
export function startAuthoringWatchdog<Fingerprint>(
  options: WatchdogOptions<Fingerprint>,
): NodeJS.Timeout {
  const watchdog = new Watchdog(options);
  return setInterval(() => watchdog.runGuarded('tick', () => watchdog.tick()), options.intervalMs);
}

class Watchdog<Fingerprint> {
  readonly #run: WatchdogOptions<Fingerprint>;
  #hasReactivated = false;
  #nudges = 0;
  #tickedAt = Number.POSITIVE_INFINITY;
  /** No silence before this counts. */
  #awokeAt = 0;

  constructor(options: WatchdogOptions<Fingerprint>) {
    this.#run = options;
  }

  tick(): void {
    const run = this.#run;
    const now = Date.now();
    if (now - this.#tickedAt > run.intervalMs + sleepMs) this.#awokeAt = now;
    this.#tickedAt = now;
    if (!this.#isWatching(now) || this.#reportIntentStall(now)) return;
    const tick: Tick = {
      now,
      elapsedMs:
        now - Math.max(run.attemptStartedAt, run.getLastUserInputAt?.() ?? 0, this.#awokeAt),
      agentSilenceMs: now - Math.max(run.getLastMsgAt() || run.attemptStartedAt, this.#awokeAt),
      missingGates: run.getMissingGates(),
    };
    if (tick.missingGates.length === 0 || this.#deliverAuthoredEntry(tick)) return;
    if (run.getHostFallbackAuthoringBlocked()) this.#watchSilence(tick);
    else if (!this.#reportHardStall(tick)) this.#nudge(tick);
  }

  /** Nothing awaits this work, and an unhandled failure would end the server. */
  runGuarded(name: string, work: () => unknown, tag = 'chat'): Promise<unknown> {
    return Promise.try(work).catch((error) =>
      console.warn(`[${tag}] ${name} failed runId=${this.#run.runId}: ${messageOf(error)}`),
    );
  }

  #isWatching(now: number): boolean {
    const run = this.#run;
    if (run.getDoneSent() || run.isAborted()) return false;
    if (run.choiceOnlyRun && !run.getChoiceAskCardSeen()) return false;
    if (run.inputStream?.awaitingInteractiveAsk || run.getAwaitingUserInput?.()) return false;
    if ((run.getProviderRetryUntilAt?.() ?? 0) > now) return false;
    return run.getSawAnyTool() || (run.getHasEmittedNextAction?.() ?? false);
  }

  #reportIntentStall(now: number): boolean {
    const run = this.#run;
    if (run.getSawAnyTool() || run.getStuckDispatched?.()) return false;
    const nextActionEmittedAt = run.getNextActionEmittedAt?.() ?? 0;
    const lastMsgAt = run.getLastMsgAt();
    const activeAt = Math.max(nextActionEmittedAt, lastMsgAt);
    const stallMs = now - Math.max(activeAt, this.#awokeAt);
    if (!(stallMs >= (run.intentStallMs ?? 300_000))) return false;
    run.setStuckDispatched?.(true);
    const stall = { stallMs, activeAt, nextActionEmittedAt, lastMsgAt };
    this.runGuarded('handler', () => run.onIntentStall?.(stall), 'intent-stall');
    return true;
  }

  #deliverAuthoredEntry({ now, agentSilenceMs }: Tick): boolean {
    const run = this.#run;
    const { hostAutoDeliver, autoDeliverGraceMs = 15_000 } = run;
    if (!run.getPreviewCandidate(run.appId) || !run.hasAuthoredEntry()) return false;
    const fingerprint = run.getEntryFingerprint(run.appId);
    const seenAt = run.getAuthoredEntryFirstSeenAt();
    if (!seenAt || !run.sameEntryFingerprint(run.getAuthoredEntryLastFingerprint(), fingerprint)) {
      run.setAuthoredEntryFirstSeenAt(now);
      run.setAuthoredEntryLastFingerprint(fingerprint);
      run.emitProgressPhase('build', 'written', 'entry_authored');
      return true;
    }
    if (Math.min(now - seenAt, agentSilenceMs) < autoDeliverGraceMs) return false;
    if (hostAutoDeliver.hasInFlight() || hostAutoDeliver.getAttempts() >= maxDeliveries) {
      return false;
    }
    run.emitProgressPhase('build', 'deliver', 'host_delivery_after_authored_entry');
    this.runGuarded('host delivery', () =>
      hostAutoDeliver.runHostDeliver('authored_entry_missing_gates'),
    );
    return true;
  }

  #reportHardStall({ elapsedMs, agentSilenceMs, missingGates }: Tick): boolean {
    const run = this.#run;
    if (elapsedMs < run.fallbackMs || agentSilenceMs < (run.fallbackSilenceMs ?? 45_000)) {
      return false;
    }
    const isBusy = run.hostAutoDeliver.hasInFlight() || run.getHostFallbackAuthoringInFlight();
    if (isBusy || run.hasAuthoredEntry()) return false;
    this.#log(`authoring hard stall: entry unchanged after ${elapsedMs}ms`);
    reportHealth(run, 'host_fallback_authoring_blocked', {
      elapsedMs,
      agentSilenceMs,
      missingGates,
    });
    run.setHostFallbackAuthoringBlocked(true);
    run.setHostFallbackAuthoringInFlight(true);
    this.runGuarded('hard stall handler', async () => {
      try {
        await run.onFallbackAuthoringBlocked({ elapsed: elapsedMs, missingGates });
      } finally {
        run.setHostFallbackAuthoringInFlight(false);
      }
    });
    return true;
  }

  #watchSilence({ elapsedMs, agentSilenceMs: silenceMs, missingGates }: Tick): void {
    const run = this.#run;
    if (silenceMs < run.silenceMs) return;
    if (!this.#hasReactivated && run.inputStream) {
      this.#hasReactivated = true;
      this.#log(`silence reactivation: no agent output for ${silenceMs}ms, sending nudge`);
      reportHealth(run, 'authoring_silence_reactivation', { silenceMs, elapsedMs });
      run.inputStream.push(REACTIVATION_TEXT);
      return;
    }
    if (silenceMs < run.silenceTerminalMs) return;
    if (run.hasAuthoredEntry() || run.getHostFallbackAuthoringInFlight()) return;
    this.runGuarded('stall report', () =>
      run.sendAuthoringStall('watchdog_authoring_silence_terminal', missingGates, elapsedMs),
    );
  }

  #nudge({ elapsedMs, agentSilenceMs, missingGates }: Tick): void {
    const run = this.#run;
    const attempt = this.#nudges + 1;
    if (!run.inputStream || attempt > maxNudges) return;
    if (elapsedMs < run.nudgeMs * attempt || agentSilenceMs < run.nudgeMs) return;
    const baseline = run.getBaselineEntryFingerprint();
    if (!baseline || !run.sameEntryFingerprint(baseline, run.getEntryFingerprint(run.appId)))
      return;
    // An edit can be complete without touching the entry page.
    if (run.hasAuthoredEntry()) return;
    this.#nudges = attempt;
    this.#log(`authoring nudge ${attempt}: entry unchanged after ${elapsedMs}ms`);
    const details = { attempt, elapsedMs, agentSilenceMs, missingGates };
    reportHealth(run, 'authoring_stall_nudge', details);
    run.inputStream.push(NUDGE_TEXT);
  }

  #log(line: string): void {
    console.log(`[chat] ${this.#run.attemptLabel} ${line}`);
  }
}
