// Judges a self-test. Only what is wrong in every app fails one; the rest is for its author to decide.
import type { JourneyResult } from '../journeys/result.ts';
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
  /** The ids of all misses and doubts, also of those that the author has accepted before. */
  open: string[];
}

const defects: ReadonlySet<Finding['kind']> = new Set(DEFECTS);
/** Where the journeys pass, these can be meant: the taken fields of a board, say, take no clicks. */
const mayBeMeant: ReadonlySet<Finding['kind']> = new Set(['covered', 'dead-button', 'thrown']);

/** `accepted` holds the ids of what the app's author has left as it is before. */
export function judgeReport(
  {
    findings: found,
    journeys,
    journeysError,
  }: Pick<SelfTestReport, 'findings' | keyof PlayedJourneys>,
  locale: Locale,
  accepted: readonly string[] = [],
): SelfTestVerdict {
  const used = new Set(journeys.flatMap((one) => one.used));
  // Without any journeys, the author is asked for them anyway.
  const findings = found.filter(
    ({ kind, subject }) => kind !== 'untried' || (journeys.length > 0 && !used.has(subject)),
  );
  const isNew = (id: string) => !accepted.includes(id);
  const missed = journeys.filter(({ miss }) => miss);
  const newMisses = missed.filter((one) => isNew(idOfMiss(one)));
  const hasPassed = journeys.length > 0 && newMisses.length === 0;
  const isCertain = ({ kind, isDoubtful }: Finding) =>
    defects.has(kind) && !isDoubtful && !(hasPassed && mayBeMeant.has(kind));
  const newFindings = findings.filter((one) => isNew(idOfFinding(one)));
  const describe = (wanted: boolean) =>
    newFindings
      .filter((one) => isCertain(one) === wanted)
      .map((one) => describeFinding(one, locale, !wanted));
  const verdict: SelfTestVerdict = {
    failures: describe(true),
    misses: newMisses.map((one) => describeJourney(one, locale)),
    doubts: describe(false),
    passed: journeys.filter(({ miss }) => !miss).map(({ goal }) => goal),
    open: [...findings.map(idOfFinding), ...missed.map(idOfMiss)],
  };
  if (journeysError !== undefined) {
    const id = `journeys: ${journeysError}`;
    verdict.open.push(id);
    // One that is only missing is asked for once.
    const points = verdict[journeysError ? 'misses' : 'doubts'];
    if (isNew(id)) points.push(describeJourneysError(journeysError, locale));
  }
  return verdict;
}

/** What was found by other means. Its text is its id. */
export function addDoubts(
  verdict: Pick<SelfTestVerdict, 'doubts' | 'open'>,
  texts: readonly string[],
  accepted: readonly string[],
): void {
  verdict.open.push(...texts);
  verdict.doubts.push(...texts.filter((text) => !accepted.includes(text)));
}

const idOfFinding = ({ kind, subject }: Finding) => `${kind}: ${subject}`;
const idOfMiss = ({ goal, miss }: JourneyResult) => `${goal}: ${miss?.stepText}`;
