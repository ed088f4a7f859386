import { rm } from 'node:fs/promises';
import type { Page } from '@kivostrell/desktop-runtime/interface';
import { appAddress } from '../app-content/address.ts';
import { BLANK_PAGE } from '../app-content/app-content.ts';
import { findTrialFolder, type TrialCopyData } from '../app-home/trial-copies.ts';
import { getAppDatabases } from '../host-services/app-databases.ts';

/** Removes what the app has stored in the copy, whose page is blank until it is loaded anew. */
export async function emptyTrialCopy(copy: TrialCopyData, page: Page): Promise<void> {
  // The app may save as it unloads. A page of its own address keeps the browser's process.
  await page.load(appAddress(copy.appId, BLANK_PAGE));
  const folder = findTrialFolder(copy.id);
  await Promise.all([
    page.run('sessionStorage.clear()'),
    copy.session.clearData(),
    getAppDatabases().close(copy.id),
  ]);
  if (folder) await rm(folder, { recursive: true, force: true, maxRetries: 3 });
  copy.values.clear();
  copy.secrets.clear();
  copy.clipboardText = '';
}
