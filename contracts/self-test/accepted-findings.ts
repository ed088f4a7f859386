// What an app's author was asked about and has left as it is: later tests don't ask again. Node only.
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { atomicWrite } from '@kivostrell/node-kit/atomic-write';

const ACCEPTED_FINDINGS_FILE = 'accepted-findings.json';

/** The ids in the app's container. Nothing is lost with a damaged file but the answers. */
export function readAcceptedFindings(container: string): string[] {
  try {
    const ids: unknown = JSON.parse(readFileSync(join(container, ACCEPTED_FINDINGS_FILE), 'utf8'));
    return Array.isArray(ids) ? ids.map(String) : [];
  } catch {
    return [];
  }
}

/** Takes all that the last test has found: what was repaired meanwhile would be reported again. */
export async function acceptFindings(
  container: string,
  open: readonly string[] | undefined,
): Promise<void> {
  if (!open || String(readAcceptedFindings(container)) === String(open)) return;
  await atomicWrite(join(container, ACCEPTED_FINDINGS_FILE), JSON.stringify(open, null, 2));
}
