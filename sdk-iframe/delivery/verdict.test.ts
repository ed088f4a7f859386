import { expect, test } from 'vitest';
import { type FunctionalGateResult, judgeSelfTest } from './verdict.ts';

test('only what is certain fails an app; cosmetic findings are not even worth a question', () => {
  const thrown = 'runtime-errors: 1 (palette is not defined)';
  const doubt = (text: string) => ({ id: text, text });
  const doubts = [doubt('visual-contrast: low'), doubt('shows NaN')];
  const questions = { misses: ['no sum'], doubts };
  const open = { misses: ['no sum'], doubts: doubts.slice(1), hasPassedAll: false };
  const none = { misses: [], doubts: [], hasPassedAll: false };
  const cases: [FunctionalGateResult, object][] = [
    [
      { functionalSucceeded: true, verdict: { hasPassedAll: true } },
      { ...none, score: 1000, hasPassedAll: true },
    ],
    [
      { functionalSucceeded: true, questions },
      { ...open, score: 999 },
    ],
    [
      { functionalSucceeded: true, blockers: [thrown] },
      { ...none, score: -1, failure: thrown },
    ],
    [
      { functionalFailure: 'no file', blockers: ['functional-self-test: no file'] },
      { ...none, score: -101, failure: 'no file' },
    ],
    [{}, { ...none, score: 0, failure: '自测没有运行' }],
  ];
  for (const [evidence, verdict] of cases) expect(judgeSelfTest(evidence, 'zh')).toEqual(verdict);
});
