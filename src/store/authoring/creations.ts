// The apps whose first run is under way. Such an app keeps its creation screen until the run ends,
// although it stops being a draft as soon as the run has installed its branch copy.
import { create } from 'zustand';
import { loadSdkActiveRun } from './active-run.ts';
import { loadActiveSdkCreateSession } from './create-session.ts';

export const useCreations = create<{ appIds: readonly string[] }>(() => ({
  appIds: findInterruptedCreation(),
}));

export const isBeingCreated = (appId: string): boolean =>
  useCreations.getState().appIds.includes(appId);

export function setBeingCreated(appId: string, isCreating: boolean): void {
  if (isBeingCreated(appId) === isCreating) return;
  useCreations.setState(({ appIds }) => ({
    appIds: isCreating ? [...appIds, appId] : appIds.filter((id) => id !== appId),
  }));
}

/** The server goes on with a run while the shell reloads. */
function findInterruptedCreation(): string[] {
  const session = loadActiveSdkCreateSession();
  const isCreating = session?.status === 'running' && !session.installedAppId;
  return isCreating && loadSdkActiveRun(session.appId) ? [session.appId] : [];
}
