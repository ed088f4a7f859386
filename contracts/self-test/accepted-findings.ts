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

/**
 * Takes what the last test has left open, if the author was asked about it in this run or an earlier one.
 * What was repaired meanwhile would be reported again.
 */
export async function acceptFindings(
  container: string,
  open: readonly string[] | undefined,
  asked: readonly string[],
): Promise<void> {
  if (!open) return;
  const before = readAcceptedFindings(container);
  const accepted = open.filter((id) => before.includes(id) || asked.includes(id));
  if (String(before) === String(accepted)) return;
  await atomicWrite(join(container, ACCEPTED_FINDINGS_FILE), JSON.stringify(accepted, null, 2));
}
