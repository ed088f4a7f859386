// Tells the user that an install has finished. It does not reload the app.
import { useAppStore } from '../store/apps/app-store.ts';
import { useChatStore } from '../store/chat/chat-store.ts';
import { MAIN_CHAT_BUCKET } from '../store/chat/message.ts';
import { useUIStore } from '../store/ui/ui-store.ts';
import { getActiveEditAppId, resolveMessageBucket } from './buckets.ts';

export interface NotifyOpts {
  previousHtml?: string;
  newPkg?: { html?: string; manifest: { version?: string } };
  /** The chat bucket of the conversation that led to the install. */
  agentId?: string;
  isImport?: boolean;
  /** The version is not the app yet: the user has to merge it. */
  isWaiting?: boolean;
  tested?: string[] | undefined;
  changedJourneys?: string[] | undefined;
}

const PREVIEW_LINES = 20;
const PREVIEW_CHARACTERS = 2048;

export function notifyAndRefresh(
  appId: string,
  op: 'create' | 'update',
  appName: string,
  { previousHtml, newPkg, agentId, isImport, isWaiting, tested, changedJourneys }: NotifyOpts = {},
): void {
  const bucket = agentId ?? resolveMessageBucket({ provider: MAIN_CHAT_BUCKET });
  const newLineCount = countLines(newPkg?.html);
  const oldLineCount = countLines(previousHtml);
  const growth = op === 'create' || previousHtml !== undefined ? newLineCount - oldLineCount : 0;
  console.log(`[install-notify] showAppUpdateDiff: agentId=${bucket} appId=${appId} op=${op}`);
  useChatStore.getState().showAppUpdateDiff(bucket, {
    appId,
    appName,
    version: newPkg?.manifest.version ?? '',
    op,
    ...(isImport && { isImport }),
    ...(isWaiting && { isWaiting }),
    ...(tested && { tested }),
    ...(changedJourneys?.length && { changedJourneys }),
    oldLineCount,
    newLineCount,
    added: Math.max(growth, 0),
    removed: Math.max(-growth, 0),
    preview: previewOf(newPkg?.html ?? ''),
  });
  // Deferred, so that the caller can still update the app's entry in this task.
  if (op === 'update' && getActiveEditAppId()) setTimeout(() => markAsViewed(appId));
  if (useUIStore.getState().selectedAppId !== appId && !isWaiting) {
    showDesktopNotification(`${appName} ${op === 'create' ? 'created' : 'updated'}`);
  }
}

const countLines = (text?: string) => (text ? text.split('\n').length : 0);

function previewOf(html: string): string {
  const lines = html.split('\n');
  const start = lines.findIndex((line) => line.trim() !== '');
  const preview = start < 0 ? '' : lines.slice(start, start + PREVIEW_LINES).join('\n');
  return preview.length > PREVIEW_CHARACTERS
    ? `${preview.slice(0, PREVIEW_CHARACTERS)}\n...`
    : preview;
}

function markAsViewed(appId: string): void {
  const { getApp, setAppViewedVersion } = useAppStore.getState();
  const updatedAt = getApp(appId)?.updatedAt;
  if (updatedAt) setAppViewedVersion(appId, updatedAt);
}

function showDesktopNotification(body: string): void {
  try {
    if (Notification.permission === 'granted')
      new Notification('KivoStrell', { body, silent: true });
  } catch {
    // The card in the chat is notice enough.
  }
}

const pendingHighlights = new Map<string, string>();

/** Queues a script for the app's page to run after its next reload, replacing an earlier one. */
export function setPendingHighlight(appId: string, script: string): void {
  pendingHighlights.set(appId, script);
}

export function consumePendingHighlight(appId: string): string | undefined {
  const script = pendingHighlights.get(appId);
  pendingHighlights.delete(appId);
  return script;
}
