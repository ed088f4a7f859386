import { readWorkspaceLock } from '../../../contracts/authoring/workspace.ts';
import { isText } from '../../../contracts/records.ts';
import type { Arguments } from './arguments.ts';
import { usageError } from './cli-error.ts';

/** The app that the command names, else that of the run, or of the workspace that it runs in. */
export function findTargetApp({ positionals: [named] }: Arguments): string {
  const { KIVOSTRELL_TARGET_APP_ID, KIVOSTRELL_AUTHORING_CWD } = process.env;
  const lock = readWorkspaceLock(KIVOSTRELL_AUTHORING_CWD || process.cwd());
  const appId = [named, KIVOSTRELL_TARGET_APP_ID, lock?.appId].find(isText);
  if (appId) return appId;
  throw usageError('APP_ID is missing, and this folder is not a prepared workspace');
}
