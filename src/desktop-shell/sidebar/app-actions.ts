// What the sidebar's buttons, keys and menu items do.
import { desktopAPI } from '../../desktop-api.ts';
import { appIdOf } from '../../store/apps/app-entry.ts';
import { useAppStore } from '../../store/apps/app-store.ts';
import { openInAppWindow } from '../../store/apps/app-window.ts';
import { isDraftUntouched } from '../../store/authoring/draft-progress.ts';
import { useUIStore } from '../../store/ui/ui-store.ts';
import { focusChat } from '../authoring/focus-chat.ts';
import { showChat } from '../sessions/change-session.ts';
import { useSidebar } from './sidebar-store.ts';

/** Selecting an app mounts its view, which takes up to about two seconds on a cold start. */
const OPEN_WINDOW_ATTEMPTS = 25;
const OPEN_WINDOW_RETRY_MS = 80;

/** An untouched draft is used again, since each press of "+" would leave another one. */
export function startNewApp(): void {
  const { apps, createDraftApp } = useAppStore.getState();
  const unused = apps.find((app) => app.status === 'draft' && isDraftUntouched(appIdOf(app)));
  const appId = unused ? appIdOf(unused) : createDraftApp(useUIStore.getState().locale);
  editApp(appId);
  // Its screen may be open already.
  focusChat(appId);
}

export function openApp(appId: string): void {
  useUIStore.getState().selectKivo(appId);
  useAppStore.getState().clearBadge(appId);
  useSidebar.setState({ search: '' });
}

/**
 * After a mouse click, what the user types is for the app, or for the chat in which it is being edited.
 * Keyboard activation leaves the focus where it is.
 */
export function openClickedApp(appId: string, { detail }: { detail: number }): void {
  openApp(appId);
  if (detail === 0) return;
  const { editingAppId, editorCollapsed } = useUIStore.getState();
  if (editingAppId === appId && !editorCollapsed) focusChat(appId);
  else desktopAPI()?.appViewGiveKeyboard?.(appId);
}

export function editApp(appId: string): void {
  openApp(appId);
  useUIStore.getState().setEditingAppId(appId);
}

let windowRequest: AbortController | undefined;

/** A new request ends the retries of the previous one. */
export function openAppInWindow(appId: string): void {
  openApp(appId);
  windowRequest?.abort();
  windowRequest = new AbortController();
  const retryAfterMs = (attempt: number, error: string) =>
    error === 'NOT_FOUND' && attempt < OPEN_WINDOW_ATTEMPTS ? OPEN_WINDOW_RETRY_MS : undefined;
  void openInAppWindow(appId, retryAfterMs, windowRequest.signal);
}

export async function closeApp(appId: string): Promise<void> {
  // Leave it first, or the main panel would load it again.
  if (useUIStore.getState().selectedAppId === appId) showChat();
  await desktopAPI()?.appViewDestroy?.(appId);
}

export function moveApp(appId: string, toId: string): void {
  useAppStore.getState().reorderApp(appId, toId);
  focusAppRow(appId);
}

export function moveAppToGroup(appId: string, groupId: string | null): void {
  useAppStore.getState().assignAppToGroup(appId, groupId);
  focusAppRow(appId);
}

/** Waits for the list to render. Without such a row, the focus goes to the list's first control. */
export function focusAppRow(appId: string | undefined): void {
  setTimeout(() => {
    const row = document.querySelector<HTMLElement>(`[data-app="${CSS.escape(appId ?? '')}"]`);
    (row ?? document.querySelector<HTMLElement>('[data-app-list] button'))?.focus();
  });
}
