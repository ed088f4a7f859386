import { join } from 'node:path';
import { getUserDataDir } from '../core/paths.ts';
import { createSystemLogWriter, type SystemLogWriter } from '../logs/system-log.ts';

let journal: SystemLogWriter | undefined;

/** Appends to the recovery journal, `logs/wcv-recovery.jsonl`. Never throws. */
export function logDiagnostic(type: string, fields: Record<string, unknown> = {}): void {
  journal ??= createSystemLogWriter({ name: 'wcv-recovery', dir: join(getUserDataDir(), 'logs') });
  journal.appendJson({ ts: new Date().toISOString(), type, ...fields });
}
