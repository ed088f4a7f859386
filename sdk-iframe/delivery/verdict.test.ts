import { expect, test } from 'vitest';
import { type FunctionalGateResult, judgeSelfTest } from './verdict.ts';

test('cosmetic findings never fail an app, and a runtime error always does', () => {
  const soft = ['visual-contrast: low', 'no Dark  Mode'];
  const thrown = 'runtime-errors: 1 (palette is not defined)';
  const cases: [FunctionalGateResult, object][] = [
    [{ functionalSucceeded: true, blockers: soft }, { score: 1000 }],
    [
      { functionalSucceeded: true, blockers: [thrown] },
      { score: -1, failure: thrown },
    ],
    [
      { functionalFailure: 'no file', blockers: [...soft, 'functional-self-test: no file'] },
      { score: -101, failure: 'no file' },
    ],
    [{}, { score: 0, failure: '自测没有运行' }],
  ];
  for (const [evidence, verdict] of cases) expect(judgeSelfTest(evidence, 'zh')).toEqual(verdict);
});
