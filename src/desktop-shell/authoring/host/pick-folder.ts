import type { PickedDirectory } from '../../../../contracts/authoring/page-messages.ts';
import { desktopAPI } from '../../../desktop-api.ts';

/** Null when the user cancels, or the dialog fails. */
export async function pickFolder(): Promise<PickedDirectory | null> {
  const picked = await desktopAPI()
    ?.dialogPick?.(undefined, true)
    .catch(() => undefined);
  if (!picked?.ok || picked.cancelled || !picked.directory) return null;
  return { path: picked.dirPath, name: picked.name || picked.dirPath };
}
