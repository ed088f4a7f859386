// The trial copies in which an agent's transient batches run. A copy outlives its batch, so that the
// agent can look at what its steps have done, until its run ends or the app's files change.
import { hashAuthoredFiles } from '../app-branch/hash.ts';
import { resolveServedFolder } from '../app-content/served-folder.ts';
import { openTrialCopy, type TrialCopy } from '../trial-copy/trial-copy.ts';

interface ProbedCopy {
  copy: TrialCopy;
  filesHash: string | undefined;
}

const copiesOfRun = new Map<object, Map<string, ProbedCopy>>();
const endedRuns = new WeakSet<object>();

const hashFiles = (appId: string) => hashAuthoredFiles(resolveServedFolder(appId));

/** Each batch begins with the app's data as it is now. */
export async function openProbedCopy(appId: string, run: object): Promise<string> {
  closeProbedCopy(appId, run);
  const filesHash = await hashFiles(appId);
  const copy = await openTrialCopy(appId);
  const copies = copiesOfRun.get(run) ?? new Map<string, ProbedCopy>();
  copiesOfRun.set(run, copies.set(appId, { copy, filesHash }));
  if (endedRuns.has(run)) closeProbedCopies(run);
  return copy.id;
}

/** The copy that the run's last batch has left, if it still shows the app's present files. */
export async function findProbedCopy(appId: string, run: object): Promise<string | undefined> {
  const probed = copiesOfRun.get(run)?.get(appId);
  if (!probed) return undefined;
  if (probed.filesHash === (await hashFiles(appId))) return probed.copy.id;
  closeProbedCopy(appId, run);
  return undefined;
}

export function closeProbedCopy(appId: string, run: object): void {
  const copies = copiesOfRun.get(run);
  const probed = copies?.get(appId);
  if (!copies || !probed) return;
  copies.delete(appId);
  if (copies.size === 0) copiesOfRun.delete(run);
  probed.copy.close();
}

/** For a run that has ended. A copy that it is still opening closes as well. */
export function closeProbedCopies(run: object): void {
  endedRuns.add(run);
  for (const appId of [...(copiesOfRun.get(run)?.keys() ?? [])]) closeProbedCopy(appId, run);
}
