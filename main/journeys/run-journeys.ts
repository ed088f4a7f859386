// Goes through an app as its author says that it is used, and reports what the author misses.
import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Journey } from '../../contracts/journeys/journeys.ts';
import type { JourneyResult } from '../../contracts/journeys/result.ts';
import {
  actions,
  isUse,
  type JourneyStep,
  type SingleStep,
  type StepArgs,
} from '../../contracts/journeys/steps.ts';
import { appFilesDir } from '../app-home/app-files-dir.ts';
import { findTrialCopy, type TrialCopyData } from '../app-home/trial-copies.ts';
import type { RuntimePage } from '../app-views/runtime-page.ts';
import { emptyTrialCopy } from '../trial-copy/empty-copy.ts';
import { journeyActions } from './actions.ts';
import { JourneyPage, Miss } from './journey-page.ts';

const MAX_PAGE_CHARS = 400;
const MAX_ERRORS = 5;
/** In the page's own time. So long, "Milk deleted" beside an "Undo" still names what is gone. */
const MESSAGE_MS = 12_000;

/** Takes the page of an empty trial copy. Each journey begins without data. */
export async function runJourneys(
  runtime: RuntimePage,
  journeys: Journey[],
  { signal }: { signal?: AbortSignal | undefined } = {},
): Promise<JourneyResult[]> {
  const copy = findTrialCopy(runtime.dataId);
  if (!copy?.isEmpty) throw new Error('NO_EMPTY_COPY: journeys would change the data of the user');
  const results: JourneyResult[] = [];
  for (const journey of journeys) {
    if (results.length > 0) await emptyTrialCopy(copy, runtime.page);
    let { result, wasBusy } = await runJourney(runtime, copy, journey, signal);
    // A slow computer is no evidence against the app.
    if (result.miss && wasBusy) {
      await emptyTrialCopy(copy, runtime.page);
      ({ result } = await runJourney(runtime, copy, journey, signal));
    }
    results.push(result);
  }
  return results;
}

async function runJourney(
  runtime: RuntimePage,
  copy: TrialCopyData,
  journey: Journey,
  signal?: AbortSignal,
): Promise<{ result: JourneyResult; wasBusy: boolean }> {
  const startedAt = performance.now();
  const page = new JourneyPage(runtime, copy, signal);
  let miss: JourneyResult['miss'];
  try {
    const { day = new Date().toLocaleDateString('sv') } = journey;
    await page.start(Date.parse(`${day}T10:00`), journey);
    await page.load();
    miss = await findMiss(page, journey.steps, copy);
    await page.noteUsed();
  } catch (error) {
    if (!(error instanceof Miss)) throw error;
    miss = { step: 1, stepText: '', expected: error.message, page: '' };
  } finally {
    await page.stop();
  }
  const durationMs = Math.round(performance.now() - startedAt);
  const errors = page.errors.slice(0, MAX_ERRORS);
  const left = miss ? journey.steps.slice(miss.step - 1) : [];
  const used = [...new Set([...page.used, ...namedControls(left)])];
  const result = { goal: journey.goal, durationMs, errors, used, ...(miss && { miss }) };
  return { result, wasBusy: page.wasBusy };
}

/** Undefined if every step went as expected. */
async function findMiss(
  page: JourneyPage,
  steps: JourneyStep[],
  copy: TrialCopyData,
): Promise<JourneyResult['miss']> {
  for (const [index, step] of steps.entries()) {
    for (const single of unroll(step)) {
      const missed = await play(page, single, copy);
      if (!missed) continue;
      const text = await page.do('shownText').catch(() => '');
      const hasFrames = await page.do('hasFrames').catch(() => false);
      const expected = missed + (hasFrames ? ' (a journey sees nothing inside an iframe)' : '');
      const stepText = JSON.stringify(single);
      return { step: index + 1, stepText, expected, page: text.slice(0, MAX_PAGE_CHARS) };
    }
  }
  return undefined;
}

/** A control that stands behind a miss has its journey all the same. */
const namedControls = (steps: JourneyStep[]): string[] =>
  steps.flatMap((step) => {
    if (step[0] === 'repeat') return namedControls(step[2]);
    return isUse(step) ? [step[1] ?? []].flat().map(String) : [];
  });

function* unroll(step: JourneyStep): Generator<SingleStep> {
  if (step[0] !== 'repeat') return void (yield step);
  const [, times, steps] = step;
  for (let count = 0; count < times; count++) for (const one of steps) yield* unroll(one);
}

/** Returns what was expected in vain. */
async function play(
  page: JourneyPage,
  step: SingleStep,
  copy: TrialCopyData,
): Promise<string | undefined> {
  try {
    const [verb, ...args] = step;
    if (verb in actions) {
      const act = journeyActions[verb as keyof typeof actions] as (
        page: JourneyPage,
        args: unknown[],
      ) => Promise<unknown>;
      await act(page, args);
      return undefined;
    }
    const look = async () => {
      if (verb === 'effect') return page.do(verb, args as [string], await listEffects(copy));
      if (verb !== 'colour') return page.do(verb as 'sees', args as [string]);
      const colour = args as StepArgs<'colour'>;
      return page.do(verb, colour, await page.capturePixel(await page.do('show', colour)));
    };
    await page.until(look).catch(async (error) => {
      if (!(error instanceof Miss)) throw error;
      // Many apps take a value only once the user leaves its field.
      const hasLeftField = await page.do('leaveField');
      if (verb === 'lacks') await page.do('wait', MESSAGE_MS);
      else if (!hasLeftField) throw error;
      await page.until(look);
    });
    return undefined;
  } catch (error) {
    if (error instanceof Miss) return error.message;
    throw error;
  }
}

/** What the app has copied, downloaded or written to its own files. */
async function listEffects({ id, clipboardText }: TrialCopyData): Promise<string[]> {
  const folder = appFilesDir(id);
  const entries = await readdir(folder, { recursive: true, withFileTypes: true }).catch(() => []);
  const files = entries.filter((entry) => entry.isFile());
  const saved = await Promise.all(
    files.map(async ({ name, parentPath }) => {
      const text = await readFile(join(parentPath, name), 'utf8');
      return `saved ${name}: ${text.slice(0, 200_000)}`;
    }),
  );
  return clipboardText ? [`copied ${clipboardText}`, ...saved] : saved;
}
