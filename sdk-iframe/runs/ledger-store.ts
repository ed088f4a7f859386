// One append-only file per run, with every transition that its delivery ledger accepted.
import { readdirSync, renameSync, rmSync, statSync } from 'node:fs';
import { basename, join } from 'node:path';
import { appendJsonLine, readJsonLines } from '@kivostrell/node-kit/json-lines';
import {
  LEDGER_GATES,
  type LedgerStatus,
  type LedgerTransition,
  STATUS_GATE,
  statusTransition,
} from '../../contracts/authoring/delivery-ledger.ts';
import { isSafeId } from '../../contracts/authoring/ids.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { isOneOf } from '../../contracts/records.ts';

const rotationBytes = 50 * 1024 * 1024;
const dayMs = 86_400_000;
const terminalStatuses = ['done', 'failed', 'aborted', 'expired'] as const;

export class LedgerStore {
  readonly #root: string;

  constructor(root: string) {
    this.#root = root;
  }

  /** Flushes the line to disk. Never throws. */
  appendTransition(
    appId: string,
    runId: string,
    transition: LedgerTransition,
  ): { ok: true } | { ok: false; reason: string } {
    const path = this.#path(appId, runId);
    if (!path) return { ok: false, reason: 'invalid id' };
    try {
      if ((statSync(path, { throwIfNoEntry: false })?.size ?? 0) >= rotationBytes) {
        renameSync(path, `${path}.${new Date().toISOString().replace(/[:.]/g, '-')}.bak`);
      }
      appendJsonLine(path, transition, { flush: true });
      return { ok: true };
    } catch (error) {
      return { ok: false, reason: messageOf(error) };
    }
  }

  readLedgerSnapshot(appId: string, runId: string): LedgerTransition[] | null {
    const path = this.#path(appId, runId);
    return (path && readJsonLines<LedgerTransition>(path)) || null;
  }

  /** Settles the ledgers that an earlier server left in flight, and returns their number. */
  sweepRunningLedgersOnStartup(): number {
    return this.#countFiles((path, transitions) => {
      const last = transitions.at(-1);
      const status = terminalStatusFromRecords(transitions);
      const isSettled =
        status === 'done' ? last?.gate === STATUS_GATE && last.state === status : status;
      if (!last || isSettled) return false;
      const closing = status
        ? statusTransition('done', 'startup_backfill')
        : statusTransition('failed', 'server_restart');
      appendJsonLine(path, closing);
      return true;
    });
  }

  /** Removes old files of finished runs, and returns their number. */
  gcTerminalLedgers(maxAgeMs = dayMs): number {
    return this.#countFiles((path, transitions) => {
      const isFinished = path.endsWith('.bak') || terminalStatusFromRecords(transitions);
      if (!isFinished || Date.now() - statSync(path).mtimeMs < maxAgeMs) return false;
      rmSync(path);
      return true;
    });
  }

  /** Counts the files for which `visit` returns true. One that fails is skipped. */
  #countFiles(visit: (path: string, transitions: LedgerTransition[]) => boolean): number {
    let count = 0;
    for (const appId of listNames(this.#root)) {
      for (const name of listNames(join(this.#root, appId))) {
        const transitions =
          name.endsWith('.jsonl') && this.readLedgerSnapshot(appId, basename(name, '.jsonl'));
        try {
          if (visit(join(this.#root, appId, name), transitions || [])) count++;
        } catch (error) {
          console.warn(`[desktop-sdk-iframe] ledger ${name} skipped: ${messageOf(error)}`);
        }
      }
    }
    return count;
  }

  #path(appId: string, runId: string): string | undefined {
    if (!isSafeId(appId) || !isSafeId(runId)) return undefined;
    return join(this.#root, appId, `${runId}.jsonl`);
  }
}

/** Null while the run is in flight. Eight passed gates win over any status line. */
function terminalStatusFromRecords(transitions: LedgerTransition[]): LedgerStatus | null {
  const hasPassed = (key: string) =>
    transitions.some(({ gate, state }) => gate === key && state === 'passed');
  if (LEDGER_GATES.every(hasPassed)) return 'done';
  const states = transitions.filter(({ gate }) => gate === STATUS_GATE).map(({ state }) => state);
  return states.findLast((state) => isOneOf(terminalStatuses, state)) ?? null;
}

function listNames(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    return [];
  }
}
