// Takes an admitted wake to the app's page, which is loaded in the background if need be.
import { setTimeout as sleep } from 'node:timers/promises';
import type { WakeEvent } from '../../contracts/app-bridge/page-messages.ts';
import { declaredCapabilities } from '../../contracts/capabilities/legacy-permissions.ts';
import { isRecord } from '../../contracts/records.ts';
import { allowedCapabilities } from '../app-access/allowed-capabilities.ts';
import { readServedManifest, resolveServedFolder } from '../app-content/served-folder.ts';
import { getAppViewManager } from '../app-views/current-manager.ts';
import { findReadyFramedPage } from '../app-views/framed-pages.ts';
import { msUntilReady } from '../app-views/page/readiness.ts';
import { isQuitting } from '../core/quitting.ts';
import { noteWake } from './recent-wakes.ts';

/** True if the app has a loaded page afterwards. Shows nothing; rejects if the load fails. */
async function materializeRuntimeApp(appId: string): Promise<boolean> {
  const views = getAppViewManager();
  if (!views || isQuitting()) return false;
  if (await findReadyFramedPage(appId)) return true;
  const isOpen = views.getViewEntry(appId) !== undefined;
  if (!isOpen && !readServedManifest(resolveServedFolder(appId))) return false;
  // Also for an existing view: its page may still be loading.
  const entry = await views.ensureAppLoaded(appId);
  if (!isOpen) {
    noteWake(appId);
    views.hibernation.endAfterWork(entry);
  }
  const { page, dataId } = entry;
  await sleep(Math.max(0, msUntilReady(entry)));
  // Another publisher's branch under review gets none of the app's wakes.
  return !page.isDestroyed && dataId === appId;
}

/** A schedule alone loads no app that the user has not opened. */
function mayWorkInBackground(appId: string): boolean {
  const manifest = readServedManifest(resolveServedFolder(appId));
  const allowed = allowedCapabilities(appId, declaredCapabilities(manifest) ?? []);
  return ['background:wake', 'background_task'].some((name) => allowed.includes(name));
}

export async function deliverWake(appId: string, wake: WakeEvent): Promise<boolean> {
  const { source, reason, payload } = wake;
  const isJob = source === 'job';
  if (isJob && !mayWorkInBackground(appId)) return false;
  if (!(await materializeRuntimeApp(appId))) return false;
  const send = (event: string, data: unknown) =>
    getAppViewManager()?.sendEvent(appId, event, data) ?? false;
  if (!send('system:wake', wake)) return false;
  noteWake(appId);

  const taskId = isRecord(payload) && payload.taskId;
  if (isJob && reason === 'background.due' && typeof taskId === 'string') {
    return send('bgTask:tick', { taskId });
  }
  return source !== 'agent_push' || send('agent:push', payload);
}
