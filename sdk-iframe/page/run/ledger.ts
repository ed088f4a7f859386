import { gateCounts, STATUS_GATE } from '../../../contracts/authoring/delivery-ledger.ts';
import type { RunStateReply } from '../../../contracts/authoring/server-routes.ts';

/** Whether the run is over and its ledger, live or as stored transitions, is complete. */
export function hasDelivered(state: RunStateReply | undefined): boolean {
  const { status = 'completed' } = state?.authoringRun ?? {};
  if (!state || status !== 'completed') return false;
  const transitions = state.source === 'live' ? state.ledger.transitions : state.transitions;
  const latest = Object.fromEntries(transitions.map((one) => [one.gate, one]));
  const { passed, total } = gateCounts({ gates: latest });
  return latest[STATUS_GATE]?.state === 'done' || passed === total;
}
