// Trial copies that outside programs test. One whose client has vanished ends by itself.
import { isTrialCopyId } from '../../contracts/package/trial-copy-id.ts';
import { inspectAppLayout } from '../app-home/app-layout.ts';
import { getLogFacade } from '../logs/services.ts';
import { openTrialCopy, type TrialCopy } from '../trial-copy/trial-copy.ts';
import { BridgeError, type BridgeRequest, invalid, optionalText } from './http.ts';

/** Counted from the start of the last request, which may take 15 minutes. */
const IDLE_LIMIT_MS = 1_200_000;

const open = new Map<string, { copy: TrialCopy; timer: NodeJS.Timeout }>();

export async function openTrial({ appId, input, signal }: BridgeRequest) {
  if (isTrialCopyId(appId)) throw invalid(`${appId} is a trial itself`);
  const newAppRequest = optionalText(input.newAppRequest);
  // The edited files are to be tested, even if the user has gone back to the main copy meanwhile.
  const isOfBranch = inspectAppLayout(appId).hasBranchIndex;
  const options = { newAppRequest, isOfBranch, signal };
  const copy = await openTrialCopy(appId, options).catch((error) => {
    if (signal.aborted) throw new BridgeError(499, 'E_ABORTED: the client has disconnected');
    const message = `a copy of ${appId} could not be opened: ${error.message}`;
    throw new BridgeError(503, `E_RUNTIME_UNAVAILABLE: ${message}`, { message });
  });
  const timer = setTimeout(() => endTrial(copy.id), IDLE_LIMIT_MS).unref();
  open.set(copy.id, { copy, timer });
  return { ok: true, trialId: copy.id, artifactDir: copy.filesDir } as const;
}

export function closeTrial({ appId }: BridgeRequest) {
  if (!isTrialCopyId(appId)) throw invalid(`${appId} is not a trial`);
  const heldBack = [...(open.get(appId)?.copy.heldBack ?? [])];
  endTrial(appId);
  return { ok: true, heldBack } as const;
}

/** Call it for each request about a trial. */
export function noteTrialUse(trialId: string): void {
  const trial = open.get(trialId);
  if (!trial) throw new BridgeError(503, `E_RUNTIME_UNAVAILABLE: the trial ${trialId} has ended`);
  trial.timer.refresh();
}

function endTrial(trialId: string): void {
  const trial = open.get(trialId);
  if (!trial) return;
  open.delete(trialId);
  clearTimeout(trial.timer);
  trial.copy.close();
  // Written a minute later, its errors would count against the app's next version.
  getLogFacade().flushErrors();
}
