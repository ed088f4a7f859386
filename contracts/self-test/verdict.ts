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
  /** What may be meant like this. The author is asked about each only once. */
  doubts: Doubt[];
  /** The goals of the journeys that the app has followed. */
  passed: string[];
  /** Whether it has followed all of them, those included in which it is meant to differ. */
  hasPassedAll: boolean;
  /** The ids of all misses and doubts, also of those that the author has accepted before. */
  open: string[];
}

interface Doubt {
  /** Stays the same where the wording doesn't. */
  id: string;
  text: string;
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
  const isFailure = (one: Finding) =>
    isNew(idOfFinding(one)) &&
    defects.has(one.kind) &&
    !one.isDoubtful &&
    !(hasPassed && mayBeMeant.has(one.kind));
  const others = findings
    .filter((one) => !isFailure(one))
    .map((one) => ({ id: idOfFinding(one), text: describeFinding(one, locale, true) }));
  const verdict: SelfTestVerdict = {
    failures: findings.filter(isFailure).map((one) => describeFinding(one, locale)),
    misses: newMisses.map((one) => describeJourney(one, locale)),
    doubts: others.filter(({ id }) => isNew(id)),
    passed: journeys.filter(({ miss }) => !miss).map(({ goal }) => goal),
    hasPassedAll: journeys.length > 0 && missed.length === 0,
    open: [...others.map(({ id }) => id), ...missed.map(idOfMiss)],
  };
  if (journeysError !== undefined) {
    const id = `journeys: ${journeysError}`;
    verdict.open.push(id);
    const text = describeJourneysError(journeysError, locale);
    // One that is only missing is asked for once.
    if (isNew(id) && journeysError) verdict.misses.push(text);
    else if (isNew(id)) verdict.doubts.push({ id, text });
  }
  return verdict;
}

/** What the author still has to decide. `asked` holds the ids of what was open when they were asked. */
export const listQuestions = (
  { misses, doubts }: Pick<SelfTestVerdict, 'misses' | 'doubts'>,
  asked: readonly string[] = [],
): string[] => [
  ...misses,
  ...doubts.filter(({ id }) => !asked.includes(id)).map(({ text }) => text),
];

/** What was found by other means. Its text is its id. */
export function addDoubts(
  verdict: Pick<SelfTestVerdict, 'doubts' | 'open'>,
  texts: readonly string[],
  accepted: readonly string[],
): void {
  verdict.open.push(...texts);
  const newTexts = texts.filter((text) => !accepted.includes(text));
  verdict.doubts.push(...newTexts.map((text) => ({ id: text, text })));
}

const idOfFinding = ({ kind, subject }: Finding) => `${kind}: ${subject}`;
const idOfMiss = ({ goal, miss }: JourneyResult) => `${goal}: ${miss?.stepText}`;
