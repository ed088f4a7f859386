import type { ViewCompanion } from '../companion.ts';
import { encodeScreenshot } from '../health/frames.ts';
import type { KivoAppViewManager } from '../manager.ts';
import type { AppViewEntry } from '../view-entry.ts';
import { writeThumbnail } from './thumbnails.ts';

const REFRESH_MS = 60_000;
const format = { maxWidth: 640, maxHeight: 640, quality: 60 };

/** Makes the app's thumbnail from frames that the paint checks have captured anyway. */
export function keepThumbnail(manager: KivoAppViewManager, entry: AppViewEntry): ViewCompanion {
  let dueAt = 0;
  return {
    onLoadEnded() {
      dueAt = 0;
    },
    async onPainted(frame) {
      if (performance.now() < dueAt) return;
      dueAt = performance.now() + REFRESH_MS;
      const { base64 } = await encodeScreenshot(manager.parentWcSafe, frame, format);
      // The app may have been deleted meanwhile.
      if (manager.isCurrent(entry))
        await writeThumbnail(entry.appId, Buffer.from(base64, 'base64'));
    },
  };
}
