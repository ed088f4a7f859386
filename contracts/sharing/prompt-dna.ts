import type { AppPrompt } from '../ipc/apps-index.ts';
import { isRecord } from '../records.ts';

export function isPrompt(value: unknown): value is AppPrompt {
  return isRecord(value) && isRecord(value.seed) && isRecord(value.current);
}

/** The prompt record in the content of `dna.json`, which may also hold an identity record. */
export function promptOfDna(dna: Record<string, unknown> | undefined): AppPrompt | undefined {
  return [dna, dna?.prompt].find(isPrompt);
}
