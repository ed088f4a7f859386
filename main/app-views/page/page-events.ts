// What happens when an app page navigates, opens a window or logs.
import { shouldBlockNetworkRequest } from '@kivostrell/node-kit/address-guard';
import { isNetworkHeld } from '../../app-access/allowed-capabilities.ts';
import { askForNetwork } from '../../app-access/consent.ts';
import { isUnattended } from '../../app-access/unattended.ts';
import { isAddressOfApp } from '../../app-content/address.ts';
import { networkRightsOf } from '../../app-content/network-policy.ts';
import { bringOnline } from '../../app-content/offline-page.ts';
import { resolveServedFolder } from '../../app-content/served-folder.ts';
import { getDesktop } from '../../core/desktop.ts';
import { showEditMenu } from '../../core/edit-menu.ts';
import { readMainWindowLocale } from '../../core/page-locale.ts';
import { appendSandboxRuntimeTrace } from '../../logs/sandbox-trace.ts';
import { hideTypedPasswords } from '../../logs/typed-passwords.ts';
import { findDialogWindow } from '../dialog-window.ts';
import type { AppViewEntry } from '../view-entry.ts';

const CSP_TAG = 'Content Security Policy';
const FORWARD_TAGS = ['[qv:', '[app-bridge]', '[KivoAgentSdkBridge]', '[agent-client]', CSP_TAG];
const LEVELS = { debug: 0, info: 1, warn: 2, error: 3 };
const MAX_TRACED_LENGTH = 1_200;
/** A page that logs in a loop must not keep the main process busy writing. */
const MAX_MESSAGES_PER_SECOND = 50;
/** Views have no popup blocker, and a page that opens links in a loop would flood the user's browser. */
const MAX_LINKS_PER_PERIOD = 10;
const LINK_PERIOD_MS = 30_000;
/** The times of the latest attempts. Refused ones count too, so that a loop stays refused. */
const linkTimes = new Map<string, number[]>();

/** The page stays among its app's files; links to the web and to other programs open outside. */
export function guardNavigation({ appId, page }: AppViewEntry): void {
  const follow = (url: string, reason: string) => {
    if (page.isConfined && /^http/i.test(url)) bringOnline(appId);
    else openOutside(appId, url, reason);
  };
  page.decideNavigation((url) => {
    if (isAddressOfApp(appId, url)) return true;
    console.warn(
      `[WCV:${appId}] blocked main-frame navigation to ${hideTypedPasswords(appId, url)}`,
    );
    follow(url, 'navigation');
    return false;
  });
  page.handlePopup(({ url }) => follow(url, 'new window'));
  page.on('program-link', ({ url }) => follow(url, 'link'));
}

/** For pages that show no menu of their own. */
export function offerEditMenu({ page, view }: AppViewEntry): void {
  page.on('context-menu', (request) => {
    if (view.window) void showEditMenu(view.window, request).catch(() => {});
  });
}

export function captureConsole({ appId, page, wcSafe }: AppViewEntry): void {
  let second = 0;
  let count = 0;
  wcSafe.on('console', ({ level, text }) => {
    const isForwarded = FORWARD_TAGS.some((tag) => text.includes(tag));
    const isTraced = LEVELS[level] >= LEVELS.warn || text.includes(CSP_TAG);
    if (!isForwarded && !isTraced) return;
    const now = Math.floor(performance.now() / 1000);
    count = now === second ? count + 1 : 1;
    second = now;
    if (count > MAX_MESSAGES_PER_SECOND) return;

    if (isForwarded) console.log(`[WCV:${appId}] ${hideTypedPasswords(appId, text)}`);
    if (!isTraced) return;
    const status = level === 'error' ? 'error' : 'ok';
    appendSandboxRuntimeTrace(appId, 'runtime_console', 'console-message', status, {
      level: LEVELS[level],
      message: text.slice(0, MAX_TRACED_LENGTH),
      url: page.url.slice(0, MAX_TRACED_LENGTH),
    });
  });
}

function isOpeningTooMany(appId: string): boolean {
  // Not the time of day, which the user may set back.
  const now = performance.now();
  const times = [...(linkTimes.get(appId) ?? []), now].slice(-MAX_LINKS_PER_PERIOD - 1);
  linkTimes.set(appId, times);
  return times.length > MAX_LINKS_PER_PERIOD && now - (times[0] ?? 0) < LINK_PERIOD_MS;
}

/** A calendar's address is a web address, to which its program connects. */
function mayReach(appId: string, address: string): boolean {
  const url = address.replace(/^webcal/i, 'http');
  if (!/^http/i.test(url)) return true;
  const { isOff, capabilities } = networkRightsOf(appId, resolveServedFolder(appId));
  return !isOff && !shouldBlockNetworkRequest(url, capabilities).blocked;
}

/** A page can navigate without a click, so that an address could carry its data out. */
export function openOutside(appId: string, url: string, reason: string): void {
  if (!/^(?:https?|mailto|tel|sms|geo|webcals?):/i.test(url) || isUnattended(appId)) return;
  if (isNetworkHeld(appId) && /^http/i.test(url)) {
    const open = (isAllowed: boolean) => isAllowed && openOutside(appId, url, reason);
    void askForNetwork(appId, url).then(open, console.warn);
    return;
  }
  if (!mayReach(appId, url)) return;
  if (isOpeningTooMany(appId)) {
    console.warn(`[KivoAppView] ${reason} from ${appId} refused: it opens too many links`);
    return;
  }
  getDesktop()
    .openExternal(url)
    .catch((error) => {
      console.warn(`[KivoAppView] ${reason} from ${appId} did not open:`, error.message);
      return reportUnopened(appId, url);
    })
    .catch(() => {});
}

const unopenedTexts = {
  en: 'No program on this computer has opened this link',
  zh: '这台电脑上没有程序能打开此链接',
};
let isReporting = false;

/** The user can still call the number, or write to the address. */
async function reportUnopened(appId: string, url: string): Promise<void> {
  if (isReporting) return;
  isReporting = true;
  const message = unopenedTexts[await readMainWindowLocale()];
  await getDesktop()
    .dialogs.message({ message, detail: url.slice(0, 500) }, findDialogWindow(appId))
    .finally(() => {
      isReporting = false;
    });
}
