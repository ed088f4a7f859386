import { messageOf } from '../../../contracts/message-of.ts';
import { desktopAPI } from '../../desktop-api.ts';
import { appNameOf } from '../../store/apps/app-entry.ts';
import { useAppStore } from '../../store/apps/app-store.ts';
import { t } from '../../store/translate.ts';
import { useUIStore } from '../../store/ui/ui-store.ts';
import { readAsBase64 } from '../data-url.ts';
import { showInstallDialog } from './install-dialogs.ts';

/** Saves the app as a `.kivo` file where the user chooses. Shows its own error; never throws. */
export async function exportKivoFile(appId: string): Promise<boolean> {
  const app = useAppStore.getState().getApp(appId);
  const name = app ? appNameOf(app, useUIStore.getState().locale) : appId;
  try {
    // Pack first: an app that cannot be exported shouldn't ask for a file name.
    const bytes = await desktopAPI()?.kivoExportV2?.(appId);
    if (!bytes) throw new Error(t('install.needsDesktop'));
    const fileName = `${name.replace(/[\\/:*?"<>|]/g, '_')}.kivo`;
    const place = await desktopAPI()?.dialogSave?.(fileName, ['kivo']);
    if (!place || place.cancelled) return false;
    const content = await readAsBase64(new Blob([new Uint8Array(bytes)]));
    const reply = await desktopAPI()?.dialogWriteFile?.(place.filePath, content, 'base64');
    if (!reply?.ok) throw new Error(reply?.error ?? t('install.needsDesktop'));
    return true;
  } catch (error) {
    const title = t('install.exportFailed', { name });
    void showInstallDialog('failure', { title, reason: messageOf(error) });
    return false;
  }
}
