// The browser can lose its storage, or only the last changes. So the saves are counted both there
// and in the main process, which compares the two counts at the next start.
import { desktopAPI } from '../../desktop-api.ts';
import { readPreference, writePreference } from '../ui/preferences.ts';

const SAVE_COUNT_KEY = 'kivostrell-storage-mark';

/** 0 in a new or lost storage. */
export const readSaveCount = () => Number(readPreference(SAVE_COUNT_KEY)) || 0;

/** In a full storage the count can stay behind that of the main process. */
export function countSave(): void {
  const count = readSaveCount() + 1;
  writePreference(SAVE_COUNT_KEY, String(count));
  desktopAPI()?.noteWebStorageSave?.(count);
}
