import { rm } from 'node:fs/promises';
import { getTrialCopiesFolder } from '../app-home/trial-copies.ts';
import { lazy } from '../core/lazy.ts';

const removal = lazy(() => rm(getTrialCopiesFolder(), { recursive: true, force: true }));

/** Removes what a crash has left behind. Runs once per process, before the first copy is made. */
export const removeTrialFolders = (): Promise<void> => removal.load();
