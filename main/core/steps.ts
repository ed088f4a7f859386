/** One part of a start or an end. Without `run`, its family isn't built yet. */
export interface Step {
  name: string;
  run?: () => unknown;
}

/** Starts every step in order, without waiting; one that fails is logged, and the next one runs. */
export function runSteps(steps: readonly Step[]): void {
  for (const { name, run } of steps) {
    Promise.try(() => run?.()).catch((error) => console.error(`[main] ${name} failed:`, error));
  }
}
