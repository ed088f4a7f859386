// A page that records or plays goes on while the user looks elsewhere, so its view has to stay.
import type { Page } from '@kivostrell/desktop-runtime/interface';
import type { ViewCompanion } from './companion.ts';
import type { AppViewEntry } from './view-entry.ts';

/** Documents that were given a camera or microphone. Nothing tells when they stop using it. */
const recordingPages = new WeakSet<Page>();

export const noteMediaGrant = (page: Page): unknown => recordingPages.add(page);

export function watchMediaUse({ page, wcSafe }: AppViewEntry): ViewCompanion {
  wcSafe.on('navigated', ({ isSamePage }) => {
    if (!isSamePage) recordingPages.delete(page);
  });
  return { isBusy: () => page.isAudible || recordingPages.has(page) };
}
