// Asks the user at run time before an app uses a capability that a declaration alone doesn't grant.
import type { DesktopWindow } from '@kivostrell/desktop-runtime/interface';
import { describeRequest } from '../../contracts/capabilities/registry.ts';
import {
  createTranslator,
  defineTexts,
  type Locale,
  type Translator,
} from '../../contracts/texts/translator.ts';
import { nameOfApp } from '../app-home/app-name.ts';
import { readMainWindowLocale } from '../core/page-locale.ts';
import { isNetworkHeld, isNetworkOff } from './allowed-capabilities.ts';
import { findAnswer, listOutsideFolders, storeAnswer } from './answers.ts';
import { decide } from './decide.ts';
import { mayAskUser, noteDecline } from './declined-questions.ts';
import { type AskingPage, askForPage } from './page-dialog.ts';
import { appAccessPorts } from './ports.ts';
import { askOnceAttended, isUnattended } from './unattended.ts';

const consentTexts = defineTexts({
  question: { en: 'Allow “{app}” to {request}?', zh: '允许“{app}”{request}吗？' },
  remembered: {
    en: "You can change this later in the app's permissions.",
    zh: '之后可以在应用权限中更改。',
  },
  bindBot: {
    en: 'Let “{app}” connect a Feishu/Lark bot?',
    zh: '允许“{app}”绑定飞书/Lark 机器人吗？',
  },
  bindBotDetail: {
    en: 'Whoever scanned its QR code can then run commands on this computer and read your files. Allow it only if you have just scanned the code yourself.\n\nThe bot {bot} replaces any bot that is connected now.',
    zh: '扫描其二维码的人将能在这台电脑上执行命令、读取你的文件。只有刚才是你本人扫码时才应允许。\n\n机器人 {bot} 将取代当前已绑定的机器人。',
  },
  internet: { en: 'Let “{app}” use the internet?', zh: '允许“{app}”使用互联网吗？' },
  internetDetail: {
    en: 'It has tried to connect to {host}, and could send away what you save in it.\n\nThe agent had read texts that others may have written when it worked on this app, and one of them may have told it to do this.',
    zh: '它尝试连接 {host}，可能会把你保存在其中的内容发送出去。\n\n智能体处理此应用时读过可能由他人撰写的内容，其中可能有人指使它这样做。',
  },
  insertImage: {
    en: 'Allow “{app}” to insert this image into its document?',
    zh: '允许“{app}”把这张图片插入文档吗？',
  },
  allow: { en: 'Allow', zh: '允许' },
  deny: { en: "Don't Allow", zh: '不允许' },
});

const openPrompts = new Map<string, Promise<boolean>>();

/** The user's stored decision; without one, asks and stores the answer. */
export async function checkOrPromptWcvPermission(
  window: DesktopWindow | undefined,
  appId: string,
  capability: string,
  page?: AskingPage,
): Promise<boolean> {
  const answer = findAnswer(appId, capability);
  if (answer !== undefined) return answer;
  return askOnce(`${appId} ${capability}`, async () => {
    const isAllowed = await prompt(window, page, (t, locale) => {
      const request = describeRequest(capability, locale);
      const folders = listOutsideFolders(appId, capability).join('\n');
      return {
        message: t('consent.question', { app: describeApp(appId, locale), request }),
        detail: [folders, t('consent.remembered')].filter(Boolean).join('\n\n'),
      };
    });
    return isAllowed !== undefined && storeAnswer(appId, capability, isAllowed).granted;
  });
}

/**
 * For an app whose network is held, when it has tried to reach this address. Its pages load again after a
 * yes. Returns whether the app may use the network.
 */
export async function askForNetwork(appId: string, address: string): Promise<boolean> {
  if (!isNetworkHeld(appId)) return !isNetworkOff(appId);
  if (isUnattended(appId)) {
    // The page may then be shown as it is, and the browser reports no address twice.
    askOnceAttended(appId, () => onRefused(appId, address));
    return false;
  }
  const host = URL.parse(address)?.host;
  if (!host || !mayAskUser(appId)) return false;
  return askOnce(`${appId} internet`, async () => {
    const window = appAccessPorts.findDialogWindow(appId);
    const isAllowed = await prompt(window, undefined, (t, locale) => ({
      message: t('consent.internet', { app: describeApp(appId, locale) }),
      detail: `${t('consent.internetDetail', { host })}\n\n${t('consent.remembered')}`,
    }));
    if (isAllowed === undefined) noteDecline(appId);
    else decide(appId, 'network', isAllowed);
    return isAllowed ?? false;
  });
}

/** Takes the address of a request that the browser has refused to a page. */
export const onRefused = (appId: string, address: string) =>
  void askForNetwork(appId, address).catch((error) => console.warn('[app-access]', error));

/** Asks for each bot anew: a stored answer would let the app swap in a stranger's bot later. */
export async function confirmBotBinding(
  window: DesktopWindow | undefined,
  appId: string,
  bot: string,
): Promise<boolean> {
  return askOnce(`${appId} bot ${bot}`, () =>
    promptAnew(window, appId, (t, locale) => ({
      message: t('consent.bindBot', { app: describeApp(appId, locale) }),
      detail: t('consent.bindBotDetail', { bot }),
    })),
  );
}

/** Asks before the agent of an app reads an image that the app could not read itself. */
export async function confirmImage(
  window: DesktopWindow | undefined,
  appId: string,
  path: string,
): Promise<boolean> {
  return promptAnew(window, appId, (t, locale) => ({
    message: t('consent.insertImage', { app: describeApp(appId, locale) }),
    detail: path,
  }));
}

/** With its id, because an app can give itself the name of another. */
function describeApp(appId: string, locale: Locale): string {
  const name = nameOfApp(appId, locale);
  return name !== appId ? `${name.slice(0, 60)} (${appId})` : appId;
}

/** Callers that ask while the prompt is open share its answer. */
function askOnce(key: string, ask: () => Promise<boolean>): Promise<boolean> {
  const answer = openPrompts.get(key) ?? ask().finally(() => openPrompts.delete(key));
  openPrompts.set(key, answer);
  return answer;
}

type Describe = (
  t: Translator<{ consent: typeof consentTexts }>,
  locale: Locale,
) => { message: string; detail: string };

/** For a question whose answer isn't stored, which the app could ask without end. */
async function promptAnew(window: DesktopWindow | undefined, appId: string, describe: Describe) {
  if (isUnattended(appId) || !mayAskUser(appId)) return false;
  const isAllowed = await prompt(window, undefined, describe);
  if (isAllowed === false) noteDecline(appId);
  return isAllowed ?? false;
}

/** Undefined if the question was closed before the user answered it. */
async function prompt(
  window: DesktopWindow | undefined,
  page: AskingPage | undefined,
  describe: Describe,
): Promise<boolean | undefined> {
  const locale = await readMainWindowLocale();
  const t = createTranslator({ consent: consentTexts }, () => locale);
  const button = await askForPage(
    page,
    {
      type: 'question',
      ...describe(t, locale),
      buttons: [t('consent.allow'), t('consent.deny')],
      defaultButton: 1,
      cancelButton: 1,
    },
    window,
  );
  return button === undefined ? undefined : button === 0;
}
