// An app's journeys: how its author says that it is used, and what must then be seen.
import { z } from 'zod';
import { messageOf } from '../message-of.ts';
import { isLook, isUse, type JourneyStep, parseStep } from './steps.ts';

export type { JourneyStep };

/** In the root of the app's own files, so that branch, merge and package carry it. */
export const JOURNEYS_FILE = 'journeys.json';

export interface Journey {
  goal: string;
  /** On which it begins, such as "2026-03-04". Today by default. */
  day?: string | undefined;
  /** What `Math.random` returns, in turn. The last value repeats. */
  random?: number[] | undefined;
  /** What servers answer, by a part of the address. A number from 400 to 599 is the status of a failure. */
  net?: Record<string, unknown> | undefined;
  steps: JourneyStep[];
}

const journey = z.object({
  goal: z.string().min(1),
  day: z.iso.date().optional(),
  random: z.array(z.number().min(0).lt(1)).min(1).optional(),
  net: z.record(z.string(), z.unknown()).optional(),
  steps: z.array(z.unknown()).min(1),
});

/** Throws `JOURNEYS_INVALID: …` with the journey, the step and what was expected. */
export function parseJourneys(text: string): Journey[] {
  const list = parseJson(text);
  if (!Array.isArray(list) || list.length === 0) {
    throw invalid('expected a list: [{"goal": "…", "steps": [["press", "Add"], …]}]');
  }
  return list.map((one, index) => {
    const { data, error } = journey.safeParse(one);
    if (!data) throw invalid(`journey ${index + 1}: ${z.prettifyError(error)}`);
    const name = `journey ${index + 1} (${data.goal})`;
    const steps = data.steps.map((step, at) => {
      try {
        return parseStep(step);
      } catch (error) {
        throw invalid(`${name}, step ${at + 1}: ${messageOf(error)}`);
      }
    });
    const missing = findMissingPart(steps);
    if (missing) throw invalid(`${name} ${missing}`);
    return { ...data, steps: putAnswersFirst(steps) };
  });
}

/**
 * Some authors write the answers behind the press that opens their dialog, as they would see it. One that no
 * press follows can only be meant like this, and then the journey's other answers are, too.
 */
function putAnswersFirst(steps: JourneyStep[]): JourneyStep[] {
  const isAnswer = (step: JourneyStep | undefined) => step?.[0] === 'answer';
  const canAsk = (step: JourneyStep | undefined) => step && (isUse(step) || step[0] === 'repeat');
  const areBehind = steps.some((step, at) => {
    const next = steps[at + 1];
    return isAnswer(step) && !isAnswer(next) && !canAsk(next);
  });
  const sorted: JourneyStep[] = [];
  let askingAt = -1;
  for (const step of steps) {
    if (areBehind && isAnswer(step) && askingAt >= 0) {
      sorted.splice(askingAt++, 0, step);
      continue;
    }
    askingAt = isUse(step) ? sorted.length : -1;
    sorted.push(step[0] === 'repeat' ? [step[0], step[1], putAnswersFirst(step[2])] : step);
  }
  return sorted;
}

/** A journey that could not fail would prove nothing. */
function findMissingPart(steps: JourneyStep[]): string | undefined {
  const flat = flatten(steps);
  const used = flat.findIndex(isUse);
  if (used < 0) {
    return 'enters and presses nothing: add what the user does, or ["later", "1d"] if the app only shows something';
  }
  if (flat.slice(used).some(isLook)) return undefined;
  return 'never looks at the effect: add ["sees", "…"] after what the user does';
}

const flatten = (steps: JourneyStep[]): JourneyStep[] =>
  steps.flatMap((step) => (step[0] === 'repeat' ? flatten(step[2]) : [step]));

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch (error) {
    throw invalid(`not valid JSON: ${messageOf(error)}`);
  }
}

const invalid = (what: string) => new Error(`JOURNEYS_INVALID: ${what}`);
