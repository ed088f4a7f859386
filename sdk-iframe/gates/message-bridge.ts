// Moves the gates by what the agent's own tool calls show. Workflow events in a result always win
// over the guess from a command and its plain output.
import type {
  AgentMessage,
  ToolResultBlock,
  ToolUseBlock,
} from '@kivostrell/coding-agent/messages';
import type { LedgerGate } from '../../contracts/authoring/delivery-ledger.ts';
import { type ProgressPhase, phaseIndexOf } from '../../contracts/authoring/progress.ts';
import { parseEventJsonl } from '../../contracts/authoring/workflow-events.ts';
import { isText } from '../../contracts/records.ts';
import { contentOf, toolResultText } from '../executor/message-summary.ts';
import { classifyCliCommand, inferGateOutcome } from '../runtime/command-classifier.ts';
import type { GateTracker } from './gate-tracker.ts';

/** The gates that have no command of their own. */
const PASSED_TOGETHER: Partial<Record<LedgerGate, LedgerGate[]>> = {
  pack: ['manifest_hash_verified'],
  install: ['port_conflict_free', 'userdata_writable'],
};

export function createSdkMessageLedgerBridge(gates: GateTracker) {
  const pendingGates = new Map<string, LedgerGate>();

  function onToolUse({ id, input }: ToolUseBlock): void {
    const command = [input?.command, input?.cmd].find(isText);
    // The input of any other tool is file content, whose words say nothing about the run.
    if (!command) return;
    const gate = classifyCliCommand(command);
    if (gate) pendingGates.set(id, gate);
    const hint = inferPhaseHint(command.toLowerCase(), gates.phase);
    if (hint && phaseIndexOf(hint) > phaseIndexOf(gates.phase)) gates.emitProgressPhase(hint);
  }

  function onToolResult(result: ToolResultBlock): void {
    const gate = pendingGates.get(result.tool_use_id);
    pendingGates.delete(result.tool_use_id);
    const text = toolResultText(result);
    const events = parseEventJsonl(text);
    for (const event of events) gates.forwardKivostrellEvent(event);
    if (!gate || events.length > 0) return;
    const outcome = inferGateOutcome(text.slice(0, 4000));
    if (outcome === 'failed') gates.emitGate(gate, 'failed', text.slice(0, 200));
    // A refused command has not run, whatever words the refusal uses.
    if (outcome !== 'passed' || result.is_error) return;
    for (const passed of [gate, ...(PASSED_TOGETHER[gate] ?? [])]) gates.emitGate(passed, 'passed');
  }

  return {
    process(message: AgentMessage): void {
      for (const part of contentOf(message)) {
        if (part.type === 'tool_use') onToolUse(part);
        if (part.type === 'tool_result') onToolResult(part);
      }
    },
  };
}

function inferPhaseHint(command: string, current: ProgressPhase): ProgressPhase | undefined {
  if (/\bscaffold\b/.test(command)) return 'build';
  if (/\b(validate|pack)\b/.test(command)) return 'autotest';
  if (/\b(install|update)\b/.test(command)) return 'install';
  const writes = /\b(mkdir|write|create|init)\b|\becho\s*["'<]|\bcat\s*<<|\btee /.test(command);
  return current === 'requirement' && writes ? 'design' : undefined;
}
