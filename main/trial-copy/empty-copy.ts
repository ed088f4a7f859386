import { rm } from 'node:fs/promises';
import type { Page } from '@kivostrell/desktop-runtime/interface';
import { findTrialFolder, type TrialCopyData } from '../app-home/trial-copies.ts';
import { getAppDatabases } from '../host-services/app-databases.ts';

/** Removes what the app has stored in the copy. Load its page again afterwards. */
export async function emptyTrialCopy(copy: TrialCopyData, page: Page): Promise<void> {
  await page.run('sessionStorage.clear()');
  // The page may save as it unloads.
  await page.load('about:blank');
  const folder = findTrialFolder(copy.id);
  await Promise.all([copy.session.clearData(), getAppDatabases().close(copy.id)]);
  if (folder) await rm(folder, { recursive: true, force: true, maxRetries: 3 });
  copy.values.clear();
  copy.secrets.clear();
  copy.clipboardText = '';
}
