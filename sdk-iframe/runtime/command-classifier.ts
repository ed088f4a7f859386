// Heuristics for a shell call of the command-line tool whose result carries no workflow events.
import type { GateOutcome, LedgerGate } from '../../contracts/authoring/delivery-ledger.ts';
import type { FixHint } from '../../contracts/authoring/run-events.ts';
import { ownValue } from '../../contracts/records.ts';

const gateOfCommand: Record<string, LedgerGate> = {
  validate: 'validate',
  pack: 'pack',
  'pack-v2': 'pack',
  install: 'install',
  update: 'install',
  deliver: 'install',
  test: 'host_ready',
};

/** The tool by either of its names, its script, or the variable that holds the script's path. */
const toolCall =
  /(?:(?:^|[;&|])\s*(?:kivoapp|kivostrell)|cli\.mjs|[$%:{]kivostrell_cli[}%]?)["']?[ \t]+([\w-]+)/;

/** Only calls of the tool count: `test` and `install` are also ordinary shell commands. */
export function classifyCliCommand(commandLine: string): LedgerGate | null {
  const [firstLine = ''] = commandLine.trim().toLowerCase().split('\n');
  const [, word = ''] = toolCall.exec(firstLine) ?? [];
  return ownValue(gateOfCommand, word) ?? null;
}

export function inferGateOutcome(result: string): GateOutcome | 'unknown' {
  if (/\b(error|failed)\b|✗|❌|exit code [1-9]|nonzero exit/i.test(result)) return 'failed';
  return /\b(ok|success|passed|done)\b|✓|✅/i.test(result) ? 'passed' : 'unknown';
}

export function suggestFix(failure: { gate: string; reason?: string | null }): FixHint | null {
  const { gate } = failure;
  const reason = failure.reason ?? '';
  if (
    gate === 'port_conflict_free' &&
    /eaddrinuse|port.{0,80}in use|address already in use/is.test(reason)
  ) {
    return { autoFixAction: `lsof -ti:${/:(\d+)/.exec(reason)?.[1] ?? 0} | xargs kill -9` };
  }
  if (gate === 'userdata_writable' && /eacces|permission denied/i.test(reason)) {
    return { manualFixCmd: 'chmod -R u+w "$HOME/.kivostrell"' };
  }
  return null;
}
