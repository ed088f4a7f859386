// Node only.
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { messageOf } from '../message-of.ts';
import { JOURNEYS_FILE, parseJourneys } from './journeys.ts';

/** What would keep the desktop from playing the journeys in an app's folder. */
export function findJourneyErrors(folder: string): string[] {
  try {
    parseJourneys(readFileSync(join(folder, JOURNEYS_FILE), 'utf8'));
    return [];
  } catch (error) {
    const isMissing = (error as NodeJS.ErrnoException).code === 'ENOENT';
    return isMissing ? [] : [`${JOURNEYS_FILE}: ${messageOf(error)}`];
  }
}
