import { readFileSync } from 'node:fs';

export interface Outcome {
  status: 'pass' | 'skip' | 'fail';
  reason?: string;
  // biome-ignore lint/suspicious/noExplicitAny: each scenario's page reports fields of its own
  detail?: any;
}

export const SKIP_STATUS = 77;

export const exitStatusOf = ({ status }: Outcome) =>
  ({ pass: 0, skip: SKIP_STATUS, fail: 1 })[status] ?? 1;

/** An empty file counts as missing. */
export function readOutcome(file: string): Outcome | undefined {
  try {
    return JSON.parse(readFileSync(file, 'utf8'));
  } catch {
    return undefined;
  }
}
