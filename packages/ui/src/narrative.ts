// The process rows of an assistant's turn: what the agent did, in the order it did it.

export type ChatActivityStatus = 'running' | 'success' | 'warning' | 'error' | 'cancelled';

export interface ChatActivity {
  /** Unique within its message. */
  id: string;
  type: 'tool' | 'task' | 'narration';
  /** How many rows the message had when this one was added. */
  sequence: number;
  status: ChatActivityStatus;
  title: string;
  summary?: string;
  detail?: string;
  startedAt?: number;
  endedAt?: number;
  elapsedMs?: number;
  toolName?: string;
}

export const STATUS_ICON: Record<ChatActivityStatus, string> = {
  running: '●',
  success: '✓',
  warning: '!',
  error: '✕',
  cancelled: '–',
};

export const STATUS_LABEL: Record<ChatActivityStatus, { en: string; zh: string }> = {
  running: { en: 'Running', zh: '进行中' },
  success: { en: 'Done', zh: '已完成' },
  warning: { en: 'Done with warnings', zh: '已完成，有提醒' },
  error: { en: 'Failed', zh: '失败' },
  cancelled: { en: 'Cancelled', zh: '已取消' },
};

/** Tools whose rows stay visible because they change something outside the chat. */
export const HIGH_RISK_TOOLS: ReadonlySet<string> = new Set([
  'exec',
  'terminal',
  'delete_file',
  'browser_upload',
]);

export function truncatePreview(text: string, maxCharacters = 200): string {
  const characters = [...text];
  return characters.length > maxCharacters
    ? `${characters.slice(0, maxCharacters - 1).join('')}…`
    : text;
}

const persistedActivities = 50;

/** Rows as they are stored: the newest ones, with short texts. */
export function trimActivitiesForPersistence(activities: ChatActivity[]): ChatActivity[] {
  return activities.slice(-persistedActivities).map((activity) => ({
    ...activity,
    ...(activity.summary && { summary: truncatePreview(activity.summary) }),
    ...(activity.detail && { detail: truncatePreview(activity.detail) }),
  }));
}

export type VisibleItem =
  { kind: 'single'; activity: ChatActivity } | { kind: 'folded'; count: number };

/** The newest rows, and one line in front that stands for the quiet ones before them. */
export function applyNoiseBudget(activities: ChatActivity[], budget: number): VisibleItem[] {
  const newest = activities.length - budget;
  const shown = activities.filter((activity, index) => index >= newest || mustStay(activity));
  const items: VisibleItem[] = shown.map((activity) => ({ kind: 'single', activity }));
  const hidden = activities.length - shown.length;
  return hidden > 0 ? [{ kind: 'folded', count: hidden }, ...items] : items;
}

function mustStay(activity: ChatActivity): boolean {
  return activity.status === 'error' || HIGH_RISK_TOOLS.has(activity.toolName ?? '');
}
