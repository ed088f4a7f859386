import { expect, test } from 'vitest';
import { SdkCliComparisonHarness } from '../bench/planned/comparison.ts';

test('the comparison of planned and orchestrator runs survives a runner that throws', async () => {
  let clock = 0;
  const { fixtures, summary } = await new SdkCliComparisonHarness({
    now: () => (clock += 25),
    runSdkCandidate: ({ name }) => ({
      ok: name !== 'broken',
      repairs: 1,
      ...(name === 'broken' && { failureGate: 'runtime_interaction' }),
      runtimeEvidence: { sandboxTraceCount: 3 },
      interactionPath: { required: true, passed: name !== 'broken' },
    }),
    runCliBaseline({ name }) {
      if (name === 'simple') throw new Error('crashed');
      return { ok: true };
    },
  }).runFixtures([{ name: 'simple' }, { name: 'broken' }]);
  expect(fixtures).toMatchObject([
    { verdict: 'sdk-better', cli: { error: 'crashed', durationMs: 25 } },
    { verdict: 'cli-better', sdk: { runtimeEvidence: { bridge: true, dom: false } } },
  ]);
  expect(summary.sdk).toEqual({
    passed: 1,
    successRate: 0.5,
    averageDurationMs: 25,
    failedGates: { runtime_interaction: 1 },
    totalRepairs: 2,
    runtimeEvidenceCoverage: 1,
    interactionPathPassRate: 0.5,
  });
});
