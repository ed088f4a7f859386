// Reaches what only the shell page has, by running a script in it.
import { setTimeout as sleep } from 'node:timers/promises';
import type { SupportedLocale } from '../../contracts/locales.ts';
import { getMainWindow } from '../core/main-window.ts';
import { isShellAddress } from '../core/shell-address.ts';

const retryDelaysMs = [100, 400, 1500, 3000];
/** On a busy machine the shell may need long to load. */
const outageDelaysMs = [...retryDelaysMs, ...Array<number>(11).fill(5000)];

/** Ends when the shell answers again, or gives up. */
let outage: Promise<void> | undefined;

/** Retries for five seconds, since the shell may be reloading: the script must be safe to repeat. */
function execInShell<T>(script: string): Promise<T> {
  return retry(() => runInShell<T>(script), retryDelaysMs);
}

/**
 * For what the shell stores. Waits out a reload for up to a minute. Calls that are made meanwhile keep
 * their order, or an older value could replace a newer one.
 */
export async function execInShellInOrder<T>(script: string): Promise<T> {
  for (let attempt = 0; ; attempt++) {
    await outage;
    try {
      return await runInShell<T>(script);
    } catch (error) {
      if (attempt === retryDelaysMs.length) throw error;
      outage ??= retry(() => runInShell<void>('0'), outageDelaysMs).finally(() => {
        outage = undefined;
      });
    }
  }
}

async function runInShell<T>(script: string): Promise<T> {
  const page = getMainWindow()?.page;
  if (!page) throw new WindowGone('Main window not available');
  if (!isShellAddress(page.url)) throw new Error('The shell page is not loaded');
  return page.run<T>(script);
}

class WindowGone extends Error {}

async function retry<T>(run: () => Promise<T>, delaysMs: readonly number[]): Promise<T> {
  for (let attempt = 0; ; attempt++) {
    try {
      return await run();
    } catch (error) {
      if (error instanceof WindowGone || attempt === delaysMs.length) throw error;
      await sleep(delaysMs[attempt]);
    }
  }
}

export async function readShellLocale(): Promise<SupportedLocale> {
  const language = await execInShell<string>('document.documentElement.lang');
  return language.startsWith('zh') ? 'zh-CN' : 'en';
}
