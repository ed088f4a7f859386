import type { ExportContents } from '../../../contracts/ipc/package-transfer.ts';
import { toEngineLocale } from '../../../contracts/locales.ts';
import { messageOf } from '../../../contracts/message-of.ts';
import { desktopAPI } from '../../desktop-api.ts';
import { createAdapter, detectAdapterKind } from '../../store/apps/app-adapter.ts';
import { appIdOf, appNameOf, type KivoAppEntry } from '../../store/apps/app-entry.ts';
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
  contents: ExportContents | undefined;
}

/** Undefined for an app in the older format, which has only one copy. */
export async function describeExport(app: KivoAppEntry): Promise<ExportContents | undefined> {
  if (detectAdapterKind(app) === 'legacy-json') return undefined;
  return desktopAPI()?.kivoExportV2Describe?.(appIdOf(app));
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
  const contents = await describeExport(app);
  const fileName = `${name.replace(/[\\/:*?"<>|]/g, '_')}.kivo`;
  const api = desktopAPI();
  if (!api?.dialogSave || !api.dialogWriteFile) {
    downloadBlob(blob, fileName);
    return { cancelled: false, fileName, contents };
  }
  const place = await api.dialogSave(fileName, ['.kivo']);
  if (!place.ok) throw new Error('Save dialog failed');
  if (place.cancelled) return { cancelled: true, fileName, contents };
  const reply = await api.dialogWriteFile(place.filePath, await readAsBase64(blob), 'base64');
  if (!reply.ok) throw new Error(reply.error || 'Export failed');
  return { cancelled: false, filePath: place.filePath, fileName: place.name, contents };
}

/** For a menu, which has no place for a message. History and configuration stay out. */
export async function exportFromMenu(app: KivoAppEntry): Promise<void> {
  const name = appNameOf(app, useUIStore.getState().locale);
  try {
    const { cancelled, filePath, fileName, contents } = await exportKivoFile(app);
    if (cancelled) return;
    const { version, unmergedVersion } = contents ?? {};
    const title = version
      ? t('share.exportedVersion', { name, version })
      : t('share.exportedApp', { name });
    const place = t('share.exportedTo', { path: filePath ?? fileName });
    const lacks = unmergedVersion && t('share.exportUnmerged', { version: unmergedVersion });
    void showInstallDialog('notice', { title, text: lacks ? `${place} ${lacks}` : place });
  } catch (error) {
    const title = t('install.exportFailed', { name });
    void showInstallDialog('notice', { title, text: messageOf(error) });
  }
}
