import type { AgentMessage } from '@kivostrell/coding-agent/messages';
import { expect, test } from 'vitest';
import { createLedger, transitionGate } from '../../contracts/authoring/delivery-ledger.ts';
import type { WorkflowEvent } from '../../contracts/authoring/workflow-events.ts';
import { failureFingerprintForState, failureKindForState } from './failures.ts';
import { GateTracker } from './gate-tracker.ts';
import { createSdkMessageLedgerBridge } from './message-bridge.ts';

const ids = { runId: 'run-1', appId: 'app.local.demo' };
const workflowEvent = (fields: Partial<WorkflowEvent>): WorkflowEvent => ({
  schema: 'kivostrell.events.v1',
  ...ids,
  ...fields,
});

function setUp() {
  const sent: string[] = [];
  const gates = new GateTracker({
    ...{ ...ids, cwd: '', existingApp: false, locale: 'en' },
    store: { appendTransition: () => ({ ok: true }) },
    send: (event, data) =>
      sent.push(event === 'health_event' && 'kind' in data ? `${data.kind}` : event),
  });
  return { gates, sent };
}

test('a workflow event counts once, only in its own run, and never ends the run', () => {
  const { gates, sent } = setUp();
  const failed = { type: 'gate', gate: 'pack', state: 'failed' } as const;
  const steps: [Partial<WorkflowEvent>, string[]][] = [
    [{ ...failed, seq: 5 }, ['kivostrell_event', 'delivery_event', 'progress_event']],
    [{ ...failed, seq: 5 }, []],
    [{ ...failed, seq: 7 }, ['seq_gap', 'kivostrell_event', 'progress_event']],
    [
      { type: 'terminate', ok: false, seq: 6 },
      ['kivostrell_event', 'delivery_error_suppressed_for_repair'],
    ],
    [{ type: 'terminate', ok: true, seq: 8 }, ['kivostrell_event', 'delivery_done_observed']],
    [{ ...failed, state: 'passed', seq: 9, runId: 'run-0' }, ['runId_mismatch']],
  ];
  for (const [fields, expected] of steps) {
    gates.forwardKivostrellEvent(workflowEvent(fields));
    expect(sent.splice(0), JSON.stringify(fields)).toEqual(expected);
  }
  expect(gates.ledger.gates.pack.state).toBe('failed');
  expect(gates.failures.map(({ source, kind }) => kind ?? source)).toEqual([
    'kivostrell-cli',
    'sdk-server',
    'kivostrell-cli',
    'terminate',
  ]);
});

const cli = '"$KIVOSTRELL_NODE" "$KIVOSTRELL_CLI"';
const failedEvent = workflowEvent({ type: 'gate', gate: 'validate', state: 'failed', seq: 1 });

test.each<[string, string, string[]]>([
  [
    `${cli} install .`,
    'ok',
    ['install:passed', 'port_conflict_free:passed', 'userdata_writable:passed'],
  ],
  ['kivoapp install .', 'Error: no', ['install:failed']],
  ['kivoapp validate', 'hm', []],
  ['kivoapp validate', `${JSON.stringify(failedEvent)}\npassed`, ['validate:failed']],
  ['test -f index.html && echo ok', 'ok', []],
  ['install -d icons && echo done', 'done', []],
])("the agent's command %s with the result %s moves %j", (command, content, expected) => {
  const { gates } = setUp();
  const bridge = createSdkMessageLedgerBridge(gates);
  for (const part of [
    { type: 'tool_use', id: 'call', name: 'Bash', input: { command } },
    { type: 'tool_result', tool_use_id: 'call', content },
  ]) {
    bridge.process({ message: { content: [part] } } as AgentMessage);
  }
  expect(gates.ledger.transitions.map(({ gate, state }) => `${gate}:${state}`)).toEqual(expected);
});

test.each<[string, string[], string]>([
  ['validate', ['install', 'host_ready'], 'repair-validate'],
  ['install', ['install', 'host_ready'], 'repair-deliver'],
  ['port_conflict_free', ['validate', 'host_ready'], 'repair-runtime'],
  ['none', ['validate', 'pack'], 'repair-deliver'],
  ['none', ['validate'], 'repair-validate'],
])('with %s failed and %j missing, the failure is a %s', (gate, missing, kind) => {
  const ledger = createLedger(ids);
  transitionGate(ledger, { gate, state: 'failed' });
  expect(failureKindForState(ledger, missing)).toBe(kind);
  const fingerprint = failureFingerprintForState(ledger, missing, []);
  expect(failureFingerprintForState(ledger, missing.toReversed(), [])).toBe(fingerprint);
  expect(failureFingerprintForState(ledger, missing, [{ source: '', error: 'x' }])).not.toBe(
    fingerprint,
  );
});
