import { expect, test } from 'vitest';
import { summarizeProbeResult, validateProbeRequest } from './protocol.ts';

const steps = (...list: object[]) => ({ action: 'probe:interaction', payload: { steps: list } });
const longWait = { type: 'wait', ms: 5000 };

test('a request is refused for its first problem', () => {
  const cases: [object, string | undefined][] = [
    [{ action: 'inspect:runtime', appId: undefined }, undefined],
    [{ appId: undefined }, 'inspect:app requires appId'],
    [{ version: 2, action: 'dance' }, 'Version mismatch: expected 1, got 2'],
    [
      { action: 'probe:query', payload: { selectors: 'h1' } },
      'probe:query requires payload.selectors array',
    ],
    [
      { action: 'probe:query', payload: { selectors: [{ selector: 'a' }, null] } },
      'Selector at index 1 must be a non-empty string',
    ],
    [steps({ type: 'input', selector: 'a', value: '' }, { type: 'scroll' }), undefined],
    [steps({ type: 'input', selector: 'a', value: null }), 'Step 0: input requires a value'],
    [steps(longWait, { type: 'wait', ms: -1 }), 'Step 1: wait ms must be 0-5000, got -1'],
    [
      steps(longWait, longWait, longWait, { type: 'wait' }),
      'Total wait time 15500ms exceeds budget of 15000ms',
    ],
  ];
  for (const [change, error] of cases) {
    const request = { version: 1, requestId: 'r', action: 'inspect:app', appId: 'a', ...change };
    expect(validateProbeRequest(request)).toEqual({ valid: !error, error });
  }
});

test("a failure without an error text is reported with its action's detail", () => {
  const payload = { domReady: false, consoleErrors: ['a', 'b'], loadTimeMs: 812 };
  const result = {
    action: 'probe:launch',
    requestId: 'r',
    success: false,
    durationMs: 900,
    payload,
  };
  expect(summarizeProbeResult(result).split('\n')[0]).toBe(
    '[Probe Result — probe:launch] FAILED: Launch failed, 2 console error(s), 812ms (900ms)',
  );
});
