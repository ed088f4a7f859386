// The menu for editing text in the shell page and in apps.
import type {
  ContextMenuRequest,
  DesktopWindow,
  MenuItem,
} from '@kivostrell/desktop-runtime/interface';
import { createTranslator, defineTexts, type Locale } from '../../contracts/texts/translator.ts';
import { readMainWindowLocale } from './page-locale.ts';

export const editTexts = defineTexts({
  cut: { en: 'Cut', zh: '剪切' },
  copy: { en: 'Copy', zh: '复制' },
  paste: { en: 'Paste', zh: '粘贴' },
  selectAll: { en: 'Select All', zh: '全选' },
});

export async function showEditMenu(
  window: DesktopWindow,
  request: ContextMenuRequest,
): Promise<void> {
  const locale = await readMainWindowLocale();
  if (!window.isDestroyed) await window.popUpMenu(buildEditMenu(locale, request.can));
}

export function buildEditMenu(locale: Locale, can: ContextMenuRequest['can']): MenuItem[] {
  const t = createTranslator({ menu: editTexts }, () => locale);
  return [
    { role: 'cut', label: t('menu.cut'), isEnabled: can.cut },
    { role: 'copy', label: t('menu.copy'), isEnabled: can.copy },
    { role: 'paste', label: t('menu.paste'), isEnabled: can.paste },
    { type: 'separator' },
    { role: 'selectAll', label: t('menu.selectAll'), isEnabled: can.selectAll },
  ];
}
