// The context menu of a web page.
import type { ContextMenuRequest, MenuItem, Page } from '@kivostrell/desktop-runtime/interface';
import { createTranslator, defineTexts, type Locale } from '../../contracts/texts/translator.ts';
import { getDesktop } from '../core/desktop.ts';
import { buildEditMenu } from '../core/edit-menu.ts';
import { findNavigationRefusal } from './url-rules.ts';

const menu = defineTexts({
  openLink: { en: 'Open Link in New Tab', zh: '在新标签页中打开链接' },
  copyLink: { en: 'Copy Link Address', zh: '复制链接地址' },
  openImage: { en: 'Open Image in New Tab', zh: '在新标签页中打开图片' },
  back: { en: 'Back', zh: '后退' },
  forward: { en: 'Forward', zh: '前进' },
  reload: { en: 'Reload', zh: '重新加载' },
  copyAddress: { en: 'Copy Page Address', zh: '复制网页地址' },
});

export function buildPageMenu(
  page: Page,
  { linkUrl, imageUrl, isEditable, can }: ContextMenuRequest,
  locale: Locale,
  { openTab, leave }: { openTab(url: string): void; leave(act: () => void): void },
): MenuItem[] {
  const t = createTranslator({ menu }, () => locale);
  const opening = (label: string, url?: string): MenuItem[] =>
    url && !findNavigationRefusal(url) ? [{ label, click: () => openTab(url) }] : [];
  const copying = (label: string, text?: string): MenuItem[] =>
    text ? [{ label, click: () => getDesktop().clipboard.writeText(text) }] : [];
  const navigation: MenuItem[] = [
    { label: t('menu.back'), isEnabled: page.canGoBack, click: () => leave(() => page.goBack()) },
    {
      label: t('menu.forward'),
      isEnabled: page.canGoForward,
      click: () => leave(() => page.goForward()),
    },
    { label: t('menu.reload'), click: () => leave(() => page.reload().catch(() => {})) },
    ...copying(t('menu.copyAddress'), page.url),
  ];
  return [
    ...opening(t('menu.openLink'), linkUrl),
    ...copying(t('menu.copyLink'), linkUrl),
    ...opening(t('menu.openImage'), imageUrl),
    { type: 'separator' },
    ...(isEditable || can.copy ? buildEditMenu(locale, can) : navigation),
  ];
}
