// The timers that live as long as one run.
export const CHAT_RUN_STALL_MS = 300_000;
/** Warn the user after this long without output from the model. */
const SILENCE_MS = 30_000;
/** A crash loses at most this much of the streamed text. */
const SAVE_EVERY_MS = 5_000;

interface RunTimerActions {
  /** Left out for runs that may stay quiet for any length of time. */
  onStall: (() => void) | undefined;
  onSilence(): void;
  save(): void;
}

export class RunTimers {
  private readonly actions: RunTimerActions;
  private readonly saveTimer: ReturnType<typeof setInterval>;
  private stallTimer: ReturnType<typeof setTimeout> | undefined;
  private silenceTimer: ReturnType<typeof setTimeout> | undefined;

  constructor(actions: RunTimerActions) {
    this.actions = actions;
    this.saveTimer = setInterval(actions.save, SAVE_EVERY_MS);
    this.armRunWatchdog();
    this.armSilenceNotice();
  }

  /** Restarted by every event of any run: each shows that the engine is alive. */
  armRunWatchdog(): void {
    clearTimeout(this.stallTimer);
    const { onStall } = this.actions;
    if (onStall) this.stallTimer = setTimeout(onStall, CHAT_RUN_STALL_MS);
  }

  /** Restarted by the model's events only, not by the engine's heartbeats. */
  armSilenceNotice(): void {
    clearTimeout(this.silenceTimer);
    this.silenceTimer = setTimeout(this.actions.onSilence, SILENCE_MS);
  }

  /** The engine is done with the run. */
  expectNoMore(): void {
    clearTimeout(this.stallTimer);
    clearTimeout(this.silenceTimer);
  }

  dispose(): void {
    this.expectNoMore();
    clearInterval(this.saveTimer);
  }
}
