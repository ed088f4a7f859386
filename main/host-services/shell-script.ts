// Reaches what only the shell page has, by running a script in it.
import { setTimeout as sleep } from 'node:timers/promises';
import type { SupportedLocale } from '../../contracts/locales.ts';
import { getMainWindow } from '../core/main-window.ts';
import { isShellAddress } from '../core/shell-address.ts';

const retryDelaysMs = [100, 400, 1500, 3000];

/** Retries for five seconds, since the shell may be reloading: the script must be safe to repeat. */
export async function execInShell<T>(script: string): Promise<T> {
  for (let attempt = 0; ; attempt++) {
    const page = getMainWindow()?.page;
    if (!page) throw new Error('Main window not available');
    try {
      if (!isShellAddress(page.url)) throw new Error('The shell page is not loaded');
      return await page.run<T>(script);
    } catch (error) {
      if (attempt === retryDelaysMs.length) throw error;
      await sleep(retryDelaysMs[attempt]);
    }
  }
}

export async function readShellLocale(): Promise<SupportedLocale> {
  const language = await execInShell<string>('document.documentElement.lang');
  return language.startsWith('zh') ? 'zh-CN' : 'en';
}
