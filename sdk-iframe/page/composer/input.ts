// What the composer holds: the draft and the staged files and folders.
import { flushSync } from 'react-dom';
import { askHost, createId } from '../host/channel.ts';
import { addNotice } from '../items.ts';
import { getState, type PageState, setState } from '../state.ts';
import { t } from '../texts/catalog.ts';

export const MESSAGE_FIELD_ID = 'msg';

const maxFileBytes = 2 ** 31;
const pickTimeoutMs = 120_000;

export const findField = () =>
  document.getElementById(MESSAGE_FIELD_ID) as HTMLTextAreaElement | null;

export const focusComposer = () => findField()?.focus();

export function prefillComposer(text: string, start = text.length, end = start): void {
  flushSync(() => setState({ draft: text }));
  findField()?.setSelectionRange(start, end);
}

export function setReadOnly(isReadOnly: boolean): void {
  setState(isReadOnly ? { isReadOnly, draft: '' } : { isReadOnly });
}

export const hasComposerInput = ({ draft, files, folders, selection }: PageState): boolean =>
  draft.trim() !== '' || files.length + folders.length + selection.length > 0;

const hasUsableSize = ({ size }: File) => size > 0 && size <= maxFileBytes;

/** False for a file that is staged already. */
function stageFile(file: File): boolean {
  const { files } = getState();
  if (files.some(({ name, size }) => name === file.name && size === file.size)) return false;
  setState({ files: [...files, file] });
  return true;
}

export function stageChosenFiles(files: File[]): void {
  if (getState().isReadOnly) return;
  for (const file of files) {
    if (hasUsableSize(file)) stageFile(file);
    else addNotice(t('chat.cannotStage', { name: file.name }), 'warning');
  }
}

/** Returns whether any file was staged. */
export function stagePastedFiles(files: File[]): boolean {
  return files.filter(hasUsableSize).map(nameScreenshot).filter(stageFile).length > 0;
}

/** The clipboard gives every screenshot the same name. */
function nameScreenshot(file: File): File {
  if (file.name && file.name !== 'image.png') return file;
  const extension = file.type.split('/')[1]?.replace(/[^a-z\d]/gi, '') || 'png';
  return new File([file], `pasted-${Date.now()}.${extension}`, { type: file.type });
}

export async function pickFolder(): Promise<void> {
  const requestId = createId('pick');
  const request = { type: 'pick-directory', requestId } as const;
  const answer = await askHost<'pick-directory-result'>(requestId, request, pickTimeoutMs);
  const { path, name } = answer?.result ?? {};
  const { folders } = getState();
  if (!path || folders.some((folder) => folder.path === path)) return;
  setState({ folders: [...folders, { path, name: name || path }] });
}

export function unstage(attachment: unknown): void {
  setState(({ files, folders }) => ({
    files: files.filter((file) => file !== attachment),
    folders: folders.filter((folder) => folder !== attachment),
  }));
}
