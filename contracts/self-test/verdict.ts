// Judges a self-test. Only what is wrong in every app fails one; the rest is for its author to decide.
import type { Locale } from '../texts/translator.ts';
import { DEFECTS, type Finding, type PlayedJourneys, type SelfTestReport } from './report.ts';
import { describeFinding, describeJourney, describeJourneysError } from './texts.ts';

export interface SelfTestVerdict {
  /** Certain errors. */
  failures: string[];
  /** Where the app did not follow its journeys: its author corrects the one or the other. */
  misses: string[];
  /** What may be meant like this. The author is asked only once. */
  doubts: string[];
  /** The goals of the journeys that the app has followed. */
  passed: string[];
}

const defects: ReadonlySet<Finding['kind']> = new Set(DEFECTS);
const isCertain = ({ kind, isDoubtful }: Finding) => defects.has(kind) && !isDoubtful;

export function judgeReport(
  { findings, journeys, journeysError }: Pick<SelfTestReport, 'findings' | keyof PlayedJourneys>,
  locale: Locale,
): SelfTestVerdict {
  const describe = (wanted: boolean) =>
    findings
      .filter((one) => isCertain(one) === wanted)
      .map((one) => describeFinding(one, locale, !wanted));
  const verdict: SelfTestVerdict = {
    failures: describe(true),
    misses: journeys.flatMap((one) => describeJourney(one, locale) || []),
    doubts: describe(false),
    passed: journeys.filter(({ miss }) => !miss).map(({ goal }) => goal),
  };
  if (journeysError !== undefined) {
    // One that is only missing is asked for once.
    verdict[journeysError ? 'misses' : 'doubts'].push(describeJourneysError(journeysError, locale));
  }
  return verdict;
}
