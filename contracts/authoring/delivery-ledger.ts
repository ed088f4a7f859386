// Decides whether a run has delivered its app: only when all eight gates have passed.
import { isOneOf } from '../records.ts';

export const LEDGER_GATES = [
  'validate',
  'pack',
  'manifest_hash_verified',
  'runtime_probe',
  'port_conflict_free',
  'userdata_writable',
  'install',
  'host_ready',
] as const;

export type LedgerGate = (typeof LEDGER_GATES)[number];
export type GateOutcome = 'passed' | 'failed';
/** A passing gate can revive a `failed` ledger. `done`, `aborted` and `expired` are final. */
export type LedgerStatus = 'running' | 'done' | 'failed' | 'aborted' | 'expired';

/** The `gate` of a transition that forces the ledger's status. */
export const STATUS_GATE = '__status__';

interface GateRecord {
  state: 'pending' | GateOutcome;
  hard: boolean;
  at: string | null;
  reason: string | null;
}

export interface LedgerTransition {
  ts: string;
  gate: LedgerGate | typeof STATUS_GATE;
  state: GateOutcome | LedgerStatus;
  reason: string | null;
}

export interface DeliveryLedger {
  runId: string;
  appId: string;
  existingApp: boolean;
  startedAt: string;
  status: LedgerStatus;
  gates: Record<LedgerGate, GateRecord>;
  transitions: LedgerTransition[];
}

/** What a page knows of a ledger. */
export interface LedgerSnapshot {
  runId?: string;
  status?: LedgerStatus;
  gates?: Partial<Record<LedgerGate, Pick<GateRecord, 'state'>>>;
}

export interface GateCounts {
  passed: number;
  total: number;
}

export function createLedger({
  runId,
  appId,
  existingApp = false,
  startedAt = new Date().toISOString(),
}: Pick<DeliveryLedger, 'runId' | 'appId'> &
  Partial<Pick<DeliveryLedger, 'existingApp' | 'startedAt'>>): DeliveryLedger {
  const gates = Object.fromEntries(
    LEDGER_GATES.map((gate) => [gate, { state: 'pending', hard: true, at: null, reason: null }]),
  ) as DeliveryLedger['gates'];
  return { runId, appId, existingApp, startedAt, status: 'running', gates, transitions: [] };
}

/** Applies one gate result in place. A refused result leaves the ledger as it was. */
export function transitionGate(
  ledger: DeliveryLedger,
  input: { gate: string; state: GateOutcome; reason?: string | null; at?: string },
): { changed: true; transition: LedgerTransition } | { changed: false; transition: null } {
  const { gate, state, reason = null, at = new Date().toISOString() } = input;
  const isOpen = ledger.status === 'running' || (ledger.status === 'failed' && state === 'passed');
  if (!isOpen || !isOneOf(LEDGER_GATES, gate)) return { changed: false, transition: null };
  const record = ledger.gates[gate];
  if (record.state === 'passed' || record.state === state) {
    return { changed: false, transition: null };
  }
  Object.assign(record, { state, reason, at });
  const transition = { ts: at, gate, state, reason };
  ledger.transitions.push(transition);
  ledger.status = deriveStatus(ledger);
  return { changed: true, transition };
}

function deriveStatus(ledger: DeliveryLedger): LedgerStatus {
  const records = Object.values(ledger.gates);
  if (records.every(({ state }) => state === 'passed')) return 'done';
  return records.some(({ hard, state }) => hard && state === 'failed') ? 'failed' : 'running';
}

/** Forces the status. A ledger that is no longer running accepts only its own status again. */
export function setStatus(
  ledger: DeliveryLedger,
  status: LedgerStatus,
  reason: string | null = null,
): boolean {
  if (ledger.status !== 'running' && ledger.status !== status) return false;
  ledger.status = status;
  ledger.transitions.push(statusTransition(status, reason));
  return true;
}

export function statusTransition(state: LedgerStatus, reason: string | null): LedgerTransition {
  return { ts: new Date().toISOString(), gate: STATUS_GATE, state, reason };
}

export function missingHardGates({ gates }: DeliveryLedger): Set<LedgerGate> {
  return new Set(LEDGER_GATES.filter((gate) => gates[gate].hard && gates[gate].state !== 'passed'));
}

export function gateCounts({ gates }: LedgerSnapshot): GateCounts {
  const passed = LEDGER_GATES.filter((gate) => gates?.[gate]?.state === 'passed').length;
  return { passed, total: LEDGER_GATES.length };
}
