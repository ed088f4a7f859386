// Window events about an app's content, which the shell's parts send to each other.
import type { AppMode } from '../../../contracts/ipc/branch.ts';

/** The app's files have changed, and its view is to load them again. */
export const APP_CONTENT_UPDATED_EVENT = 'kivostrell:app-content-updated';
export const APP_BRANCH_SWITCHING_EVENT = 'kivostrell:app-branch-switching';
export const APP_BRANCH_SWITCHED_EVENT = 'kivostrell:app-branch-switched';
export const SDK_PREVIEW_RENDERED_EVENT = 'kivostrell:sdk-preview-rendered';
export const APP_PERMISSIONS_CHANGED_EVENT = 'kivostrell:app-permissions-changed';

export interface AppEvents {
  [APP_CONTENT_UPDATED_EVENT]: {
    op?: string;
    runId?: string;
    installMode?: AppMode;
    activeMode?: AppMode;
    /** The release that the view shows for a review. */
    variantId?: string;
    releaseId?: string;
  };
  [APP_BRANCH_SWITCHING_EVENT]: { mode?: AppMode };
  [APP_BRANCH_SWITCHED_EVENT]: { mode?: AppMode; ok?: boolean; noop?: boolean; reason?: string };
  /** The app's newest page is on screen. */
  [SDK_PREVIEW_RENDERED_EVENT]: { previewUrl?: string };
  /** Without a capability, all of them were reset. */
  [APP_PERMISSIONS_CHANGED_EVENT]: { capability?: string; granted?: boolean };
}

export function dispatchAppEvent<Name extends keyof AppEvents>(
  name: Name,
  appId: string,
  detail: AppEvents[Name] = {},
): void {
  window.dispatchEvent(new CustomEvent(name, { detail: { appId, ...detail } }));
}

/** Listens to the events that concern one app. */
export function onAppEvent<Name extends keyof AppEvents>(
  name: Name,
  appId: string,
  listener: (detail: AppEvents[Name]) => void,
): () => void {
  const filter = ({ detail }: CustomEventInit) => detail?.appId === appId && listener(detail);
  window.addEventListener(name, filter);
  return () => window.removeEventListener(name, filter);
}
