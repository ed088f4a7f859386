// The context menu of the shell page.
import type {
  ContextMenuRequest,
  DesktopWindow,
  MenuItem,
} from '@kivostrell/desktop-runtime/interface';

type Locale = 'zh' | 'en';

const labels: Record<Locale, [cut: string, copy: string, paste: string, selectAll: string]> = {
  zh: ['剪切', '复制', '粘贴', '全选'],
  en: ['Cut', 'Copy', 'Paste', 'Select All'],
};

export async function showEditMenu(window: DesktopWindow, ask: ContextMenuRequest): Promise<void> {
  const locale = await readPageLocale(window);
  if (!window.isDestroyed) await window.popUpMenu(buildEditMenu(locale, ask.can));
}

function buildEditMenu(locale: Locale, can: ContextMenuRequest['can']): MenuItem[] {
  const [cut, copy, paste, selectAll] = labels[locale];
  return [
    { role: 'cut', label: cut, isEnabled: can.cut },
    { role: 'copy', label: copy, isEnabled: can.copy },
    { role: 'paste', label: paste, isEnabled: can.paste },
    { type: 'separator' },
    { role: 'selectAll', label: selectAll, isEnabled: can.selectAll },
  ];
}

/** What the person chose in the page wins; then the languages of the page. */
export function chooseLocale(stored: unknown, languages: readonly unknown[]): Locale {
  if (stored === 'zh' || stored === 'en') return stored;
  return languages.some((language) => /^zh([-_]|$)/i.test(String(language))) ? 'zh' : 'en';
}

async function readPageLocale(window: DesktopWindow): Promise<Locale> {
  try {
    const [stored, languages] = await window.page.run<[string | null, string[]]>(
      `[localStorage.getItem('kivostrell-locale'), [...(navigator.languages ?? []), navigator.language]]`,
    );
    return chooseLocale(stored, languages);
  } catch {
    return 'en';
  }
}
