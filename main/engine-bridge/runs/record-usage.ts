import { appendUsageRow, type UsageLedgerInput } from '@kivostrell/usage-ledger';
import { getUserDataDir } from '../../core/paths.ts';

/** Adds one line to the token-usage ledger; never throws and never waits. */
export function recordUsage(input: UsageLedgerInput): void {
  appendUsageRow(getUserDataDir(), input);
}
