import { desktopAPI } from '../../../desktop-api.ts';
import { decodeBase64, readAsBase64 } from '../../data-url.ts';
import { fileDataCache } from './file-data-cache.ts';

export interface AttachedFile {
  messageId: string;
  name: string;
  path: string | undefined;
}

export const isAppPackage = (name: string) => /\.kivo$/i.test(name);

/** Imports an app package, and opens any other file in its default application. Reports no failure. */
export async function openFile({ messageId, name, path }: AttachedFile): Promise<void> {
  const api = desktopAPI();
  const file = fileDataCache.get(messageId);
  if (isAppPackage(name)) {
    const content = file ?? (path && (await readStored(path)));
    const { importKivoFile } = await import('../../install/import-package.ts');
    if (content) await importKivoFile(new File([content], name));
  } else if (path) await api?.openPath?.(path);
  else if (file) await api?.saveTempAndOpen?.(name, await readAsBase64(file));
}

async function readStored(path: string) {
  const response = await desktopAPI()?.dialogReadFile?.(path, true);
  return response?.ok ? decodeBase64(response.content) : undefined;
}

export const canOpen = ({ messageId, path }: AttachedFile) =>
  Boolean(path) || fileDataCache.has(messageId);
