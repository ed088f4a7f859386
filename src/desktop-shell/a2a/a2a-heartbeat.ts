// Progress reports keep a delegation's idle watchdog from firing. They follow real output and never
// a timer, so that a stalled agent does time out.

/** Well below the engine's shortest idle window of 30 s. */
export const A2A_HEARTBEAT_THROTTLE_MS = 5000;

export const isA2AProgressEvent = ({ type }: { type: string }): boolean =>
  type === 'delta' || type === 'tool_call' || type === 'tool_result';

/** Make one for each run, so that its first progress is reported at once. */
export function createThrottledPinger(
  emit: () => void,
  windowMs: number,
  now = Date.now,
): { ping(): void } {
  let lastEmitAt = -Infinity;
  return {
    ping() {
      const time = now();
      if (time - lastEmitAt < windowMs) return;
      lastEmitAt = time;
      emit();
    },
  };
}
