// Asks the user before a page is left that warns of it. The browser itself leaves pages in views without a word.
import { callSource } from '@kivostrell/desktop-runtime';
import { withTimeout } from '@kivostrell/desktop-runtime/timeout';
import { chooseLocale } from '../../contracts/texts/choose-locale.ts';
import { createTranslator, defineTexts } from '../../contracts/texts/translator.ts';
import { getAppViewManager } from '../app-views/current-manager.ts';
import { getDesktop } from '../core/desktop.ts';
import type { BrowserTab } from './tab.ts';
import type { TabGroup } from './tab-group.ts';

const ANSWER_TIMEOUT_MS = 1000;

const leaving = defineTexts({
  question: { en: 'Leave this page?', zh: '离开此页面？' },
  hint: { en: 'What you have entered may be lost.', zh: '您输入的内容可能会丢失。' },
  leave: { en: 'Leave', zh: '离开' },
  stay: { en: 'Stay', zh: '留下' },
});

/** False if the user stays. Like other browsers, it lets no page ask in which the user has entered nothing. */
export async function mayLeave(group: TabGroup, tab: BrowserTab): Promise<boolean> {
  if (tab.typedAt === undefined) return true;
  const answer = tab.page.run<boolean>(callSource(warnsOfLeaving));
  if (!(await withTimeout(answer, ANSWER_TIMEOUT_MS, 'page').catch(() => false))) return true;
  const { shell, activeTab } = group;
  group.activate(tab);
  const { locale } = getAppViewManager()?.contexts.get(shell.appId) ?? {};
  const t = createTranslator({ leaving }, () => chooseLocale(null, [locale]));
  const { dialogs, typing } = getDesktop();
  const { button } = await dialogs.message(
    {
      type: 'question',
      message: t('leaving.question'),
      detail: t('leaving.hint'),
      buttons: [t('leaving.leave'), t('leaving.stay')],
      cancelButton: 1,
      // For Ctrl+W. By now, the focus may have moved on to the next tab.
      askedBy: typing.page,
    },
    shell.view.window,
  );
  if (button !== 0) return false;
  if (activeTab && group.tabs.has(activeTab.id)) group.activate(activeTab);
  return true;
}

/** Runs in the page. */
function warnsOfLeaving(): boolean {
  const event = document.createEvent('BeforeUnloadEvent') as BeforeUnloadEvent;
  event.initEvent('beforeunload', false, true);
  dispatchEvent(event);
  return event.defaultPrevented || Boolean(event.returnValue);
}
