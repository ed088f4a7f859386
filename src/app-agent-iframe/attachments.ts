// What the user has staged for the next message. Images travel in the message, files are uploaded
// at once, and of a folder only the path is sent.
import type { SendOptions } from '@kivostrell/agent-sdk/client';
import { imageTypes } from '@kivostrell/kivoagent/images';
import { create } from 'zustand';
import { isOneOf } from '../../contracts/records.ts';
import { readAsBase64 } from '../desktop-shell/data-url.ts';
import { pickFolder, uploadFile } from './panel-link.ts';

export interface Attachment {
  id: string;
  name: string;
  kind: 'image' | 'file' | 'folder';
  state: 'uploading' | 'ready' | 'failed';
  path?: string;
  block?: NonNullable<SendOptions['attachments']>[number];
}

const MAX_ATTACHMENTS = 10;
const MAX_IMAGE_BYTES = 10 * 1024 * 1024;
const MAX_FILE_BYTES = 25 * 1024 * 1024;

export const useAttachments = create<Attachment[]>(() => []);
const update = (change: (staged: Attachment[]) => Attachment[]) =>
  useAttachments.setState(change, true);

export const removeAttachments = (removed: Attachment[]) =>
  update((staged) => staged.filter(({ id }) => !removed.some((one) => one.id === id)));

/** False if the file is empty, too large or one too many. */
export function stageFile(file: File): boolean {
  const { name, size, type, lastModified } = file;
  const isImage = isOneOf(imageTypes, type);
  if (size === 0 || size > (isImage ? MAX_IMAGE_BYTES : MAX_FILE_BYTES)) return false;
  const id = `att-${name}-${size}-${lastModified}`;
  if (isStaged(id)) return true;
  if (!stage({ id, name, kind: isImage ? 'image' : 'file', state: 'uploading' })) return false;
  void load(file)
    .catch(() => ({ state: 'failed' }) as const)
    .then((end) =>
      update((staged) => staged.map((one) => (one.id === id ? { ...one, ...end } : one))),
    );
  return true;
}

/** Asks the user for a folder. False if it is one too many. */
export async function stageFolder(): Promise<boolean> {
  const folder = await pickFolder();
  if (!folder || isStaged(folder.path)) return true;
  return stage({ ...folder, id: folder.path, kind: 'folder', state: 'ready' });
}

const isStaged = (id: string) => useAttachments.getState().some((one) => one.id === id);

function stage(attachment: Attachment): boolean {
  if (useAttachments.getState().length >= MAX_ATTACHMENTS) return false;
  update((staged) => [...staged, attachment]);
  return true;
}

async function load(file: File): Promise<Partial<Attachment>> {
  const data = await readAsBase64(file);
  const mediaType = file.type;
  if (isOneOf(imageTypes, mediaType)) {
    return {
      state: 'ready',
      block: { type: 'image', source: { type: 'base64', mediaType, data } },
    };
  }
  const upload = await uploadFile(file.name, data);
  return upload.ok ? { state: 'ready', path: upload.filePath } : { state: 'failed' };
}
