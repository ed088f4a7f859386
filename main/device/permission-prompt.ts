// Asks the user before an app reaches a device or a destination.
import type { MessageBoxOptions } from '@kivostrell/desktop-runtime/interface';
import { DeviceError } from '../../contracts/app-bridge/device-result.ts';
import { messageOf } from '../../contracts/message-of.ts';
import type { Locale } from '../../contracts/texts/translator.ts';
import { askForPage } from '../app-access/page-dialog.ts';
import { isUnattended } from '../app-access/unattended.ts';
import { findDialogWindow } from '../app-views/dialog-window.ts';
import { getDesktop } from '../core/desktop.ts';
import { readMainWindowLocale } from '../core/page-locale.ts';
import { audit } from './audit-log.ts';
import type { DeviceCall } from './device-call.ts';
import { getGrantStore } from './grant-store.ts';
import { usbIsWeakTarget } from './target-keys.ts';

export type LocalizedText = Record<Locale, string>;

interface GrantRequest {
  category: 'device' | 'network';
  target: string;
  title: LocalizedText;
  /** Completes the sentence "The app asks to …". */
  request: LocalizedText;
  /** Lines that describe the device. */
  about?: string[];
  deviceSnapshot?: Record<string, unknown>;
}

const labels = {
  once: { en: 'Once', zh: '仅此一次 (Once)' },
  session: { en: 'Session', zh: '本会话 (Session)' },
  always: { en: 'Always', zh: '始终允许 (Always)' },
  deny: { en: 'Deny', zh: '拒绝 (Deny)' },
};
type Decision = keyof typeof labels;

const yearMs = 365 * 24 * 60 * 60 * 1000;
/** An app that tries port after port must not bury the user in dialogs. */
const maxPromptsPerApp = 4;
const openPrompts = new Map<string, Promise<boolean>>();
/** Apps retry what failed, often in the background. After this many refusals they get no prompt. */
const maxRefusals = 3;
/** Since the app was opened, or since the user last allowed it something. */
const refusalsByApp = new Map<string, number>();
const noticesByApp = new Map<string, Set<string>>();
const appsWithNotice = new Set<string>();

const isTurnedAway = (appId: string) => (refusalsByApp.get(appId) ?? 0) >= maxRefusals;

/** Call when the app is closed: the user may open it again to be asked anew. */
export function forgetRefusals(appId: string): void {
  refusalsByApp.delete(appId);
  noticesByApp.delete(appId);
}

/** Shows a dialog that closes with the page that caused it; undefined then. */
export async function showDialog(
  { appId, frame }: DeviceCall,
  options: MessageBoxOptions,
): Promise<number | undefined> {
  if (isTurnedAway(appId)) return undefined;
  return askForPage(frame, options, findDialogWindow(appId));
}

/** Call with the user's answer to each question. */
export function noteAnswer(appId: string, isAllowed: boolean): void {
  if (isAllowed) refusalsByApp.delete(appId);
  else refusalsByApp.set(appId, (refusalsByApp.get(appId) ?? 0) + 1);
}

/** Whether the app holds a grant, or the user allows it now. */
export async function askForGrant(call: DeviceCall, request: GrantRequest): Promise<boolean> {
  const { appId } = call;
  if (getGrantStore().get(appId, request.target)) return true;
  const key = `${appId}\0${request.target}`;
  const shared = openPrompts.get(key);
  if (shared) return shared;
  const openCount = [...openPrompts.keys()].filter((one) => one.startsWith(`${appId}\0`)).length;
  if (isUnattended(appId) || openCount >= maxPromptsPerApp) return false;
  const answer = promptForGrant(call, request).finally(() => openPrompts.delete(key));
  openPrompts.set(key, answer);
  return answer;
}

export async function requireGrant(call: DeviceCall, request: GrantRequest): Promise<void> {
  if (await askForGrant(call, request)) return;
  const hint = `The user has not allowed access to ${request.target}`;
  if (!isTurnedAway(call.appId)) throw new DeviceError('USER_DENIED', hint);
  throw new DeviceError('USER_DENIED', `${hint}, and is not asked again while the app is open`, {
    nextActions: ['Close the app and open it again to be asked anew'],
  });
}

async function promptForGrant(call: DeviceCall, request: GrantRequest) {
  const { appId } = call;
  const { target, deviceSnapshot } = request;
  const locale = await readMainWindowLocale();
  const title = request.title[locale];
  const mode = await showPrompt(call, request, locale);
  if (!mode) return false;
  noteAnswer(appId, mode !== 'deny');
  const outcome = mode === 'deny' ? 'deny' : 'ok';
  const action = `prompt.${request.category}`;
  audit({ category: 'permission', action, appId, target, outcome, meta: { mode, title } });
  if (mode === 'always' || mode === 'session') {
    getGrantStore().put({
      appId,
      target,
      mode,
      ...(mode === 'always' && { ttl_until: new Date(Date.now() + yearMs).toISOString() }),
      ...(deviceSnapshot && { device_snapshot: deviceSnapshot }),
    });
  }
  return mode !== 'deny';
}

/** Names the app by its id, because an app can give itself the name of another. */
export const describeRequest = (appId: string, request: LocalizedText, locale: Locale) =>
  locale === 'zh'
    ? `应用「${appId}」请求${request.zh}`
    : `The app “${appId}” asks to ${request.en}`;

/** Apps and devices choose names, which must not add lines such as "app: …" to the prompt. */
const toOneLine = (text: string) => text.replace(/\s+/g, ' ');

async function showPrompt(call: DeviceCall, request: GrantRequest, locale: Locale) {
  const { appId } = call;
  const { target, title, about } = request;
  const sentence = toOneLine(describeRequest(appId, request.request, locale));
  const colon = locale === 'zh' ? '：' : ':';
  const detail = about ? [sentence + colon, '', ...about.map(toOneLine)].join('\n') : sentence;
  const choices: Decision[] = usbIsWeakTarget(target)
    ? ['once', 'session', 'deny']
    : ['once', 'session', 'always', 'deny'];
  try {
    const button = await showDialog(call, {
      type: 'question',
      message: title[locale],
      detail: `${detail}\n\napp: ${appId}\ntarget: ${toOneLine(target)}`,
      buttons: choices.map((choice) => labels[choice][locale]),
      defaultButton: 0,
      cancelButton: choices.indexOf('deny'),
    });
    return button === undefined ? undefined : (choices[button] ?? 'deny');
  } catch (error) {
    console.warn(`[permission-ui] dialog failed: ${messageOf(error)}`);
    return undefined;
  }
}

/** Offers no way to allow the request. One per app at a time, and once for each reason. */
export async function showBlockedNotice(appId: string, reason: LocalizedText): Promise<void> {
  const notices = noticesByApp.get(appId) ?? new Set();
  if (isUnattended(appId) || appsWithNotice.has(appId) || notices.has(reason.en)) return;
  appsWithNotice.add(appId);
  noticesByApp.set(appId, notices.add(reason.en));
  const locale = await readMainWindowLocale();
  const [message, close] = {
    en: ['This access is blocked by default', 'OK'] as const,
    zh: ['此访问被系统默认阻止', '我知道了'] as const,
  }[locale];
  const detail = `${reason[locale]}\n\napp: ${appId}`;
  const notice: MessageBoxOptions = { type: 'warning', message, detail, buttons: [close] };
  await Promise.try(() => getDesktop().dialogs.message(notice, findDialogWindow(appId))).catch(
    () => {},
  );
  appsWithNotice.delete(appId);
}
