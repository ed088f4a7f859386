import { gateCounts, STATUS_GATE } from '../../../contracts/authoring/delivery-ledger.ts';
import type { RunStateReply } from '../../../contracts/authoring/server-routes.ts';

/** Whether the run's ledger, live or as stored transitions, says that the app was delivered. */
export function isLedgerComplete(state: RunStateReply | undefined): boolean {
  if (!state) return false;
  const transitions = state.source === 'live' ? state.ledger.transitions : state.transitions;
  const latest = Object.fromEntries(transitions.map((one) => [one.gate, one]));
  const { passed, total } = gateCounts({ gates: latest });
  return latest[STATUS_GATE]?.state === 'done' || passed === total;
}
