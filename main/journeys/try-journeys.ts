// Opens an empty copy of an app for its journeys.
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { JOURNEYS_FILE, type Journey, parseJourneys } from '../../contracts/journeys/journeys.ts';
import type { JourneyResult } from '../../contracts/journeys/result.ts';
import { resolveProbedFolder } from '../app-content/served-folder.ts';
import { openRuntimePage } from '../app-views/runtime-page.ts';
import { openTrialCopy, type TrialOptions } from '../trial-copy/trial-copy.ts';
import { runJourneys } from './run-journeys.ts';

/** Those in the app's edited files. Throws `JOURNEYS_INVALID`; undefined if there is no such file. */
export async function readJourneys(appId: string): Promise<Journey[] | undefined> {
  const path = join(resolveProbedFolder(appId), JOURNEYS_FILE);
  const text = await readFile(path, 'utf8').catch(({ code }) => {
    if (code === 'ENOENT') return undefined;
    throw new Error(`JOURNEYS_INVALID: ${JOURNEYS_FILE} can't be read (${code})`);
  });
  return text === undefined ? undefined : parseJourneys(text);
}

/** Goes through the app's edited files. The user's app and data stay as they are. */
export async function tryJourneys(
  appId: string,
  journeys: Journey[],
  { newAppRequest, signal }: Pick<TrialOptions, 'newAppRequest' | 'signal'> = {},
): Promise<JourneyResult[]> {
  const copy = await openTrialCopy(appId, {
    newAppRequest,
    isOfBranch: true,
    isEmpty: true,
    signal,
  });
  try {
    const runtime = await openRuntimePage(copy.id);
    if (!runtime) throw new Error(`NO_PAGE: the page of ${appId} could not be loaded`);
    return await runJourneys(runtime, journeys, { signal }).finally(runtime.release);
  } finally {
    copy.close();
  }
}
