// Names what went wrong with a delivery, for the repair loop and its prompts.
import {
  type DeliveryLedger,
  LEDGER_GATES,
  type LedgerGate,
} from '../../contracts/authoring/delivery-ledger.ts';
import type { WorkflowEvent } from '../../contracts/authoring/workflow-events.ts';
import { isRecord } from '../../contracts/records.ts';

/** A failed gate, a failed stage of `kivoapp`, or a failure that a supervisor has recorded. */
export interface RunFailureRecord
  extends Pick<WorkflowEvent, 'state' | 'stage' | 'kind' | 'reason' | 'errors'>,
    Pick<WorkflowEvent, 'errorCount' | 'warningCount' | 'criticalCount'> {
  source: string;
  gate?: string;
  error?: string | null;
}

type FailureKind = 'repair-validate' | 'repair-deliver' | 'repair-runtime';

const deliverGates: LedgerGate[] = ['pack', 'manifest_hash_verified', 'install'];
const maxReasonLength = 700;

export const failedGates = ({ gates }: DeliveryLedger): LedgerGate[] =>
  LEDGER_GATES.filter((gate) => gates[gate].state === 'failed');

export function failureKindForState(
  ledger: DeliveryLedger,
  missing: readonly string[],
): FailureKind {
  const failed = failedGates(ledger);
  if (failed.includes('validate')) return 'repair-validate';
  if (deliverGates.some((gate) => failed.includes(gate))) return 'repair-deliver';
  if ([...failed, ...missing].includes('host_ready')) return 'repair-runtime';
  if (deliverGates.some((gate) => missing.includes(gate))) return 'repair-deliver';
  return missing.includes('validate') ? 'repair-validate' : 'repair-deliver';
}

/** Equal for two states in which the same things went wrong. */
export function failureFingerprintForState(
  ledger: DeliveryLedger,
  missing: readonly string[],
  failures: readonly RunFailureRecord[],
): string {
  const cut = (text: string | null | undefined) => (text ?? '').slice(0, maxReasonLength);
  return stableJson({
    failed: failedGates(ledger).map((gate) => ({ gate, reason: cut(ledger.gates[gate].reason) })),
    missing: missing.toSorted(),
    recent: failures.slice(-4).map(({ gate, stage, kind, reason, error, errors }) => ({
      gate,
      stage,
      kind,
      reason: cut(reason || error),
      errors: errors?.slice(0, 6),
    })),
  });
}

/** JSON with sorted keys. */
export function stableJson(value: unknown): string {
  return JSON.stringify(value, (_name, item) =>
    isRecord(item)
      ? Object.fromEntries(Object.entries(item).sort(([one], [other]) => (one < other ? -1 : 1)))
      : item,
  );
}
