import type { Page } from 'playwright-core';

/** First waits until the main process has stored the page's changes: the next page starts from there. */
export async function reloadShell(shell: Page): Promise<void> {
  await shell.evaluate('desktopAPI.saveStorage([])');
  await Promise.all([shell.waitForEvent('load'), shell.evaluate('location.reload()')]);
}
