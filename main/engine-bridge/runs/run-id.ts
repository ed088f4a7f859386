import { randomSuffix } from '../../core/atomic-write.ts';

/** The time in base 36, a hyphen and six random characters, as the shell makes them too. */
export function makeRunId(): string {
  return `${Date.now().toString(36)}-${randomSuffix()}`;
}
