// Decides whether opening an app offers an update: at once if the last poll has found one, else after
// asking the app's source again.
import type { DesktopWindow } from '@kivostrell/desktop-runtime/interface';
import type { UpdatePromptReply } from '../../contracts/ipc/app-update.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { looseVersionGt } from '../../contracts/package/loose-version.ts';
import { hasAgentWork } from '../app-home/app-work.ts';
import type { ViewCompanion } from '../app-views/companion.ts';
import { getAppViewManager } from '../app-views/current-manager.ts';
import { findDialogWindow } from '../app-views/dialog-window.ts';
import type { AppViewEntry } from '../app-views/view-entry.ts';
import { getUserDataDir } from '../core/paths.ts';
import { readCurrentUpdateState } from './installed-release.ts';

/** An app that was checked more recently is not checked again when it is opened. */
const RECHECK_AFTER_MS = 10 * 60_000;

/** The apps whose offer is on the screen or being installed. */
const offering = new Set<string>();

export async function maybePromptUpdateForApp(
  parent: DesktopWindow | undefined,
  appId: string,
): Promise<UpdatePromptReply> {
  const notPrompted = { ok: true, prompted: false } as const;
  if (!parent || parent.isDestroyed || offering.has(appId)) return notPrompted;
  const state = readCurrentUpdateState(getUserDataDir(), appId);
  const version = state?.latest_known_version;
  if (!version || version === state.skipped_version) return notPrompted;
  if (!looseVersionGt(version, state.installed_version)) return notPrompted;
  // An install would stop the agent and undo what it has changed.
  if (hasAgentWork(appId)) return notPrompted;
  offering.add(appId);
  try {
    return await (await import('./offer-update.ts')).offerUpdate(parent, appId, state, version);
  } finally {
    offering.delete(appId);
  }
}

async function promptOnLaunch(parent: DesktopWindow | undefined, appId: string): Promise<void> {
  const reply = await maybePromptUpdateForApp(parent, appId);
  if (!reply.ok || reply.prompted || !(await recheck(appId))) return;
  // The user may have gone elsewhere during the request.
  const location = getAppViewManager()?.surfaces.locationOf(appId);
  if (location?.visible) await maybePromptUpdateForApp(parent, appId);
}

/** Whether the app's source was asked. */
async function recheck(appId: string): Promise<boolean> {
  const state = readCurrentUpdateState(getUserDataDir(), appId);
  // After a wrong clock, the last check may lie ahead.
  const sinceCheckMs = Math.abs(Date.now() - Date.parse(state?.last_checked_at ?? ''));
  if (!state || sinceCheckMs < RECHECK_AFTER_MS) return false;
  const { checkAppForUpdate } = await import('./checker.ts');
  return (await checkAppForUpdate(getUserDataDir(), appId)) !== null;
}

function triggerUpdatePromptOnLaunch(parent: DesktopWindow | undefined, appId: string) {
  promptOnLaunch(parent, appId).catch((error) =>
    console.warn(`[update-prompt] trigger failed for ${appId} (non-fatal):`, messageOf(error)),
  );
}

/** Prompts once each time the user opens the app: not for a background load, nor for a reload. */
export function createViewCompanion({ appId }: AppViewEntry): ViewCompanion {
  let isLoaded = false;
  let lastOpening: number | 'tab' | undefined;

  function promptIfOpened(): void {
    const surfaces = getAppViewManager()?.surfaces;
    const location = surfaces?.locationOf(appId);
    const isTab = location?.kind === 'app-window-tab';
    if (!isTab && lastOpening === 'tab') lastOpening = undefined;
    // The shell announces a new intent whenever the user goes to another screen.
    const opening = isTab ? 'tab' : surfaces?.intent.generation;
    if (!isLoaded || !location?.visible || opening === lastOpening) return;
    lastOpening = opening;
    triggerUpdatePromptOnLaunch(findDialogWindow(appId), appId);
  }

  return {
    onLoadStarted() {
      isLoaded = false;
    },
    onLoadEnded() {
      isLoaded = true;
      promptIfOpened();
    },
    onPlaced: promptIfOpened,
  };
}
