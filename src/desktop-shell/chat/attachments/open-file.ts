import { desktopAPI } from '../../../desktop-api.ts';
import { readAsBase64 } from '../../data-url.ts';
import { fileDataCache } from './file-data-cache.ts';

export interface AttachedFile {
  messageId: string;
  name: string;
  path: string | undefined;
}

/** Opens the file in the system's default application. Failures are not reported. */
export async function openFile({ messageId, name, path }: AttachedFile): Promise<void> {
  const api = desktopAPI();
  const file = fileDataCache.get(messageId);
  if (path) await api?.openPath?.(path);
  else if (file) await api?.saveTempAndOpen?.(name, await readAsBase64(file));
}

export const canOpen = ({ messageId, path }: AttachedFile) =>
  Boolean(path) || fileDataCache.has(messageId);
