// Loads an image preview from the attached file, or else from its copy on disk, which the main
// process reads for the page.
import { useEffect, useState } from 'react';
import { desktopAPI } from '../../../desktop-api.ts';
import { fileDataCache } from './file-data-cache.ts';

interface PreviewRequest {
  messageId: string;
  name: string;
  type: string;
  size: number;
  path: string | undefined;
  /** A ready-made preview. */
  dataUrl?: string | undefined;
}

export interface Preview {
  state: 'loading' | 'shown' | 'missing';
  source?: string;
  /** The file's path, if it was looked up to load the preview. */
  path?: string;
}

export function usePreview({
  messageId,
  name,
  type,
  size,
  path,
  dataUrl,
}: PreviewRequest): Preview {
  const [preview, setPreview] = useState<Preview>({ state: 'loading' });
  const attached = fileDataCache.get(messageId);
  // The attached file doesn't change when its uploaded copy gets a path.
  const storedPath = attached ? undefined : path;

  useEffect(() => {
    if (dataUrl) return setPreview({ state: 'shown', source: dataUrl });
    if (attached) {
      const source = URL.createObjectURL(attached);
      setPreview({ state: 'shown', source });
      return () => URL.revokeObjectURL(source);
    }
    let isCurrent = true;
    setPreview({ state: 'loading' });
    loadStored({ name, type, size, path: storedPath }).then(
      (found) => isCurrent && setPreview(found),
      () => isCurrent && setPreview({ state: 'missing' }),
    );
    return () => {
      isCurrent = false;
    };
  }, [attached, dataUrl, name, type, size, storedPath]);
  return preview;
}

async function loadStored(request: Omit<PreviewRequest, 'messageId'>): Promise<Preview> {
  const { name, type, size } = request;
  const path = request.path ?? (await findUploadedCopy(name, size));
  const response = path ? await desktopAPI()?.dialogReadFile?.(path, true) : undefined;
  if (!path || !response?.ok) return { state: 'missing', ...(path && { path }) };
  const source = `data:${getImageMime(name, type)};base64,${response.content}`;
  return { state: 'shown', source, path };
}

async function findUploadedCopy(name: string, size: number): Promise<string | undefined> {
  const response = await desktopAPI()?.kivoagentFindUploadedFile?.(name, size);
  return response?.ok ? response.filePath : undefined;
}

function getImageMime(name: string, type: string): string {
  if (type.startsWith('image/')) return type;
  const extension = /.\.([^.]+)$/.exec(name)?.[1]?.toLowerCase();
  const known: Record<string, string> = { jpg: 'jpeg', svg: 'svg+xml', ico: 'x-icon' };
  return `image/${extension ? (known[extension] ?? extension) : '*'}`;
}
