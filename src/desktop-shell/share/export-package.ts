import { messageOf } from '../../../contracts/message-of.ts';
import { desktopAPI } from '../../desktop-api.ts';
import { createAdapter } from '../../store/apps/app-adapter.ts';
import { appNameOf, type KivoAppEntry, toEngineLocale } from '../../store/apps/app-entry.ts';
import type { ExportOpts } from '../../store/apps/legacy-export.ts';
import { t } from '../../store/translate.ts';
import { useUIStore } from '../../store/ui/ui-store.ts';
import { readAsBase64 } from '../data-url.ts';
import { showInstallDialog } from '../install/install-dialogs.ts';
import { downloadBlob } from './download-blob.ts';

interface ExportKivoFileResult {
  cancelled: boolean;
  filePath?: string;
  fileName: string;
}

/** Saves the app as a `.kivo` file where the user chooses. */
export async function exportKivoFile(
  app: KivoAppEntry,
  options?: ExportOpts,
): Promise<ExportKivoFileResult> {
  const adapter = createAdapter(app);
  // Pack first: an app that cannot be exported shouldn't ask for a file name.
  const blob = await adapter.export(options);
  const name = adapter.getDisplayName(toEngineLocale(useUIStore.getState().locale));
  const fileName = `${name.replace(/[\\/:*?"<>|]/g, '_')}.kivo`;
  const api = desktopAPI();
  if (!api?.dialogSave || !api.dialogWriteFile) {
    downloadBlob(blob, fileName);
    return { cancelled: false, fileName };
  }
  const place = await api.dialogSave(fileName, ['.kivo']);
  if (!place.ok) throw new Error('Save dialog failed');
  if (place.cancelled) return { cancelled: true, fileName };
  const reply = await api.dialogWriteFile(place.filePath, await readAsBase64(blob), 'base64');
  if (!reply.ok) throw new Error(reply.error || 'Export failed');
  return { cancelled: false, filePath: place.filePath, fileName: place.name };
}

/** For a menu, which has no place for an error. History and configuration stay out. */
export function exportOrShowFailure(app: KivoAppEntry): void {
  exportKivoFile(app).catch((error) => {
    const name = appNameOf(app, useUIStore.getState().locale);
    const title = t('install.exportFailed', { name });
    void showInstallDialog('failure', { title, reason: messageOf(error) });
  });
}
