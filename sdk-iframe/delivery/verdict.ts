// Judges the evidence of a self-test.
import type { SelfTestVerdict } from '../../contracts/self-test/verdict.ts';
import type { Locale } from '../../contracts/texts/translator.ts';

export interface FunctionalGateResult {
  functionalSucceeded?: boolean | undefined;
  functionalFailure?: string | undefined;
  blockers?: readonly string[] | undefined;
  questions?: (Pick<SelfTestVerdict, 'misses' | 'doubts'> & { open?: string[] }) | undefined;
  verdict?: Pick<SelfTestVerdict, 'hasPassedAll'> | undefined;
}

export interface Verdict extends Omit<SelfTestVerdict, 'failures' | 'passed' | 'open'> {
  /** See `SelfTestVerdict`. Undefined if the app was not tested. */
  open?: string[] | undefined;
  /** Higher is better. Compares only states of one app within one run. */
  score: number;
  /** What is certainly wrong, if anything is. */
  failure?: string;
  /** The failure is not the app's, so no repair can help. */
  isFinal?: boolean;
}

/** Cosmetic or unreliable findings, which are not worth a question. */
const softAdvisory =
  /theme-contract|color-scheme|contrast|对比度|palette|配色|深色|浅色|dark\s*mode|visual-interaction:|runtime-viewport/i;

const notTested = { en: 'The self-test did not run', zh: '自测没有运行' };

export function funcGateScore(result?: FunctionalGateResult): number {
  if (!result) return -1000;
  const { functionalSucceeded, functionalFailure, blockers = [], questions } = result;
  const missCount = questions?.misses.length ?? 0;
  if (functionalSucceeded && !functionalFailure && blockers.length === 0) return 1000 - missCount;
  return (functionalFailure ? -100 : 0) - blockers.length;
}

export function judgeSelfTest(evidence: FunctionalGateResult, locale: Locale): Verdict {
  const { functionalFailure, functionalSucceeded, blockers = [], questions } = evidence;
  const verdict: Verdict = {
    score: funcGateScore(evidence),
    misses: questions?.misses ?? [],
    doubts: (questions?.doubts ?? []).filter(({ text }) => !softAdvisory.test(text)),
    hasPassedAll: evidence.verdict?.hasPassedAll ?? false,
    open: questions?.open,
  };
  if (functionalSucceeded && !functionalFailure && blockers.length === 0) return verdict;
  // One of the blockers repeats the failure.
  const others = blockers.filter((text) => !functionalFailure || !text.includes(functionalFailure));
  const failure = [functionalFailure, ...others].filter(Boolean).join('\n');
  return { ...verdict, failure: failure || notTested[locale] };
}
