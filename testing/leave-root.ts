import { chmodSync, chownSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { onTestFinished } from 'vitest';

const NOBODY = 65534;

/** Root may use every file. The rest of the test runs as a user who owns just this folder. */
export function leaveRoot(folder: string): void {
  if (process.getuid?.() !== 0) return;
  chmodSync(tmpdir(), 0o711);
  chownSync(folder, NOBODY, NOBODY);
  process.seteuid?.(NOBODY);
  onTestFinished(() => process.seteuid?.(0));
}
