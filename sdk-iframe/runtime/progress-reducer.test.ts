import { expect, test } from 'vitest';
import { LEDGER_GATES, type LedgerStatus } from '../../contracts/authoring/delivery-ledger.ts';
import type { ProgressEvent } from '../../contracts/authoring/progress.ts';
import { createInitialState, type ProgressAction, reduce } from './progress-reducer.ts';

const progress = (event: ProgressEvent): ProgressAction => ({ type: 'progress_event', event });
const ledger = (status: LedgerStatus, passed: number): ProgressAction => {
  const gates = LEDGER_GATES.slice(0, passed).map((gate) => [gate, { state: 'passed' }]);
  return { type: 'ledger_snapshot', snapshot: { status, gates: Object.fromEntries(gates) } };
};
const building = reduce(
  createInitialState('run-1'),
  progress({ phase: 'build', seq: 5, score: 40 }),
);
const dropped = (reason: string) => ({ phase: 'build', seq: 5, dropped: [{ reason }] });

test.each<[string, ProgressAction[], object]>([
  ['an earlier phase', [progress({ phase: 'design', seq: 99 })], dropped('phase-regress')],
  ['an old sequence number', [progress({ phase: 'build', seq: 5 })], dropped('seq-regress')],
  ['another run', [progress({ phase: 'install', runId: 'run-0' })], dropped('runid-mismatch')],
  [
    'a stale snapshot',
    [{ type: 'snapshot_merge', snapshot: { seq: 3 } }],
    dropped('snapshot-stale'),
  ],
  ['a lower score', [progress({ phase: 'build', score: 10 })], { seq: 6, score: 40 }],
  [
    'a later phase',
    [progress({ phase: 'install', seq: 1 })],
    { phase: 'install', seq: 1, score: 0 },
  ],
  [
    'claims of success without all gates',
    [
      { type: 'card_done', payload: {} },
      { type: 'host_ready' },
      progress({ phase: 'done' }),
      ledger('done', 7),
    ],
    { terminal: false, hostReady: true },
  ],
  [
    'all gates, then a late error',
    [ledger('running', 8), progress({ phase: 'error' })],
    { phase: 'done', terminal: true, score: 100, dropped: [{ reason: 'terminal-absorbed' }] },
  ],
  ['an aborted ledger', [ledger('aborted', 2)], { phase: 'error', terminal: true }],
  [
    'a new run',
    [ledger('failed', 0), { type: 'run_started', runId: 'run-2' }],
    createInitialState('run-2'),
  ],
  [
    'a newer snapshot',
    [{ type: 'snapshot_merge', snapshot: { seq: 12, phase: 'install', summary: 'from server' } }],
    { phase: 'install', seq: 12, score: 40, summary: 'from server' },
  ],
])('progress after %s', (_title, actions, expected) => {
  expect(actions.reduce(reduce, building)).toMatchObject(expected);
});
