// Judges the evidence of a self-test.
import type { Check } from '../../contracts/self-test/report.ts';
import type { Locale } from '../../contracts/texts/translator.ts';

export interface FunctionalGateResult {
  functionalSucceeded?: boolean | undefined;
  functionalFailure?: string | undefined;
  functionalQuestion?: string | undefined;
  functionalChecks?: Check[] | undefined;
  blockers?: readonly string[] | undefined;
}

export interface Verdict {
  /** Higher is better. Compares only states of one app within one run. */
  score: number;
  /** What is wrong; absent if the app has passed. */
  failure?: string;
  /** What only the app's author can tell to be right or wrong. */
  question?: string;
  /** What was tried and worked. */
  checks?: Check[];
  /** The failure is not the app's, so no repair can help. */
  isFinal?: boolean;
}

/** Cosmetic or unreliable findings, which don't make an app broken. */
const softAdvisory =
  /theme-contract|color-scheme|contrast|对比度|palette|配色|深色|浅色|dark\s*mode|visual-interaction:|runtime-viewport/i;
/** The interaction can look fine on a page that threw, or that it never reached. */
const overrulesSuccess = /^(?:runtime-errors|sandbox-interact)/;

const notTested = { en: 'The self-test did not run', zh: '自测没有运行' };

export function funcGateScore(result?: FunctionalGateResult): number {
  if (!result) return -1000;
  if (result.functionalSucceeded && !result.functionalFailure) return 1000;
  return (result.functionalFailure ? -100 : 0) - hardBlockers(result).length;
}

export function judgeSelfTest(evidence: FunctionalGateResult, locale: Locale): Verdict {
  const { functionalFailure } = evidence;
  const blockers = hardBlockers(evidence);
  const functionalSucceeded =
    evidence.functionalSucceeded && !blockers.some((text) => overrulesSuccess.test(text));
  const score = funcGateScore({ ...evidence, functionalSucceeded });
  const { functionalQuestion: question, functionalChecks: checks } = evidence;
  if (functionalSucceeded && !functionalFailure) {
    return { score, ...(question && { question }), ...(checks && { checks }) };
  }
  // One of the blockers repeats the failure.
  const others = blockers.filter((text) => !functionalFailure || !text.includes(functionalFailure));
  const failure = [functionalFailure, ...others].filter(Boolean).join('\n');
  return { score, failure: failure || notTested[locale] };
}

const hardBlockers = ({ blockers = [] }: FunctionalGateResult) =>
  blockers.filter((text) => overrulesSuccess.test(text) || !softAdvisory.test(text));
