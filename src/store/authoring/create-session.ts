// The active session: the prompt that is being handed to an app's authoring chat, or that it last
// worked on. It is kept in local storage, like the prompts that still wait for other apps' chats.
import { parseJson } from '../../../contracts/markers/grammar.ts';
import { isRecord, isText } from '../../../contracts/records.ts';
import { readPreference, writePreference } from '../ui/preferences.ts';

const ACTIVE_SDK_CREATE_KEY = 'kivo-sdk-active-create-session-v1';
/** Prompts that still waited when the active session went to another app. */
const WAITING_PROMPTS_KEY = 'kivo-sdk-waiting-prompts-v1';
const MAX_SESSION_AGE_MS = 604_800_000;
/** A window event whose detail is the new record, or null. */
export const SDK_CREATE_SESSION_EVENT = 'kivostrell:sdk-create-session-changed';

/** `pending` and `followup` wait for the chat to take the prompt. */
const statuses = ['pending', 'followup', 'running', 'delivered'] as const;

/** A file or folder that goes with a prompt. */
export interface PromptAttachment {
  path: string;
  name: string;
}

interface ActiveSdkCreateSession {
  appId: string;
  prompt: string;
  attachments: PromptAttachment[];
  /** The prompt comes from a control that creates or changes an app, not from a conversation. */
  isBuildRequest?: boolean | undefined;
  /** The user's part of a prompt that also quotes an app. Absent if all of it is. */
  ownWords?: string | undefined;
  status: (typeof statuses)[number];
  startedAt: number;
  updatedAt: number;
  /** Absent until the app is installed. */
  installedAppId?: string | undefined;
  runId?: string | undefined;
}

export type FollowupOptions = Partial<
  Pick<ActiveSdkCreateSession, 'attachments' | 'isBuildRequest' | 'ownWords'>
>;

const isWaiting = ({ status }: ActiveSdkCreateSession) =>
  status === 'pending' || status === 'followup';

export function loadActiveSdkCreateSession(): ActiveSdkCreateSession | null {
  const session = readSession(parseJson(readPreference(ACTIVE_SDK_CREATE_KEY) ?? ''));
  if (!session || !isExpired(session)) return session;
  writePreference(ACTIVE_SDK_CREATE_KEY, null);
  return null;
}

function loadWaitingPrompts(): ActiveSdkCreateSession[] {
  const stored = parseJson(readPreference(WAITING_PROMPTS_KEY) ?? '');
  const sessions = Array.isArray(stored) ? stored.flatMap((one) => readSession(one) ?? []) : [];
  return sessions.filter((session) => !isExpired(session));
}

const isExpired = ({ updatedAt }: ActiveSdkCreateSession) =>
  Date.now() - updatedAt > MAX_SESSION_AGE_MS;

/** Null for a damaged record. */
function readSession(stored: unknown): ActiveSdkCreateSession | null {
  if (!isRecord(stored)) return null;
  const { appId, prompt, attachments, installedAppId, runId } = stored;
  const [startedAt, updatedAt] = [Number(stored.startedAt), Number(stored.updatedAt)];
  if (!isText(appId) || !isText(prompt) || !appId || !prompt || !startedAt || !updatedAt)
    return null;
  return {
    appId,
    prompt,
    attachments: Array.isArray(attachments) ? attachments.filter(isAttachment) : [],
    isBuildRequest: stored.isBuildRequest === true,
    ownWords: typeof stored.ownWords === 'string' ? stored.ownWords : undefined,
    status: statuses.find((status) => status === stored.status) ?? 'pending',
    startedAt,
    updatedAt,
    installedAppId: isText(installedAppId) ? installedAppId : undefined,
    runId: isText(runId) ? runId : undefined,
  };
}

const isAttachment = (value: unknown): value is PromptAttachment =>
  isRecord(value) && isText(value.path) && isText(value.name);

export function loadSdkCreateSessionForApp(appId: string): ActiveSdkCreateSession | null {
  const sessions = [loadActiveSdkCreateSession(), ...loadWaitingPrompts()];
  return sessions.find((session) => session?.appId === appId) ?? null;
}

export function saveDraftInitialPrompt(
  appId: string,
  prompt: string,
  attachments: PromptAttachment[] = [],
): void {
  const ownWords = undefined;
  save({ appId, prompt, attachments, isBuildRequest: true, ownWords, status: 'pending' });
}

/** A prompt that still waits for the same app is sent together with this one. */
export function queueSdkAuthoringFollowup(
  appId: string,
  prompt: string,
  { attachments = [], isBuildRequest = false, ownWords = prompt }: FollowupOptions = {},
): void {
  const previous = loadSdkCreateSessionForApp(appId);
  const waiting = previous && isWaiting(previous) ? previous : undefined;
  save({
    appId,
    prompt: waiting ? `${waiting.prompt}\n\n${prompt}` : prompt,
    attachments: [...(waiting?.attachments ?? []), ...attachments],
    isBuildRequest: isBuildRequest || waiting?.isBuildRequest,
    ownWords: waiting ? `${waiting.ownWords ?? waiting.prompt}\n\n${ownWords}` : ownWords,
    status: waiting?.status ?? 'followup',
    installedAppId: waiting ? waiting.installedAppId : appId,
  });
}

/** Returns the app's waiting prompt, once. */
export function consumeSdkAuthoringSession(appId: string): ActiveSdkCreateSession | null {
  const session = loadSdkCreateSessionForApp(appId);
  if (!session || !isWaiting(session)) return null;
  save({ ...session, status: 'running' });
  return session;
}

/** Leaves a prompt alone that still waits, and one that another app is working on. */
export function markSdkCreateSessionDelivered(
  draftId: string,
  installedId: string,
  runId?: string,
): void {
  const current = loadActiveSdkCreateSession();
  const own = loadSdkCreateSessionForApp(draftId) ?? loadSdkCreateSessionForApp(installedId);
  if (own ? isWaiting(own) : current && current.status !== 'delivered') return;
  save({
    appId: installedId,
    installedAppId: installedId,
    prompt: own?.prompt ?? installedId,
    attachments: [],
    status: 'delivered',
    runId: runId ?? own?.runId,
  });
}

export function clearSdkCreateSession(appId: string): void {
  const session = loadActiveSdkCreateSession();
  if (!session || session.appId === appId) write(null);
}

/** For a deleted app: once it is installed again, its chat would send what still waits. */
export function forgetPrompts(appId: string): void {
  storeWaitingPrompts(loadWaitingPrompts().filter((session) => session.appId !== appId));
  clearSdkCreateSession(appId);
}

const storeWaitingPrompts = (waiting: (ActiveSdkCreateSession | null)[]) =>
  writePreference(WAITING_PROMPTS_KEY, waiting.length > 0 ? JSON.stringify(waiting) : null);

function save(fields: Omit<ActiveSdkCreateSession, 'startedAt' | 'updatedAt'>): void {
  const prompt = fields.prompt.trim();
  if (!fields.appId || !prompt) return;
  const now = Date.now();
  const previous = loadSdkCreateSessionForApp(fields.appId);
  const waiting = [...loadWaitingPrompts(), loadActiveSdkCreateSession()].filter(
    (session) => session && session.appId !== fields.appId && isWaiting(session),
  );
  storeWaitingPrompts(waiting);
  write({ startedAt: now, ...previous, ...fields, prompt, updatedAt: now });
}

function write(session: ActiveSdkCreateSession | null): void {
  writePreference(ACTIVE_SDK_CREATE_KEY, session && JSON.stringify(session));
  window.dispatchEvent(new CustomEvent(SDK_CREATE_SESSION_EVENT, { detail: session }));
}
