import type { PickedDirectory } from '../../../contracts/authoring/page-messages.ts';
import { messageOf } from '../../../contracts/message-of.ts';
import { addNotice, userMessages } from '../items.ts';
import { takeSelection } from '../prompt/selection.ts';
import { sendMessage } from '../prompt/send-message.ts';
import { uploadFile } from '../server-api.ts';
import { getState, setState, watchConversation, whileWaiting } from '../state.ts';
import { t } from '../texts/catalog.ts';
import { hasComposerInput } from './input.ts';

/** A later message must not overtake one whose files are still being uploaded. */
let lastSubmit: Promise<void> = Promise.resolve();

/** Empties the composer and sends what it held. */
export function submitComposer(): void {
  const state = getState();
  if (state.isReadOnly || !hasComposerInput(state)) return;
  const { draft, files, folders } = state;
  const selection = takeSelection();
  const text = draft.trim() || (selection.length > 0 ? t('chat.changeSelection') : '');
  const isCurrent = watchConversation();
  setState({ draft: '', files: [], folders: [] });
  lastSubmit = lastSubmit.then(async () => {
    const attachments = [...(await whileWaiting(upload(files))), ...folders];
    if (!isCurrent() || (!text && attachments.length === 0)) return;
    sendMessage(text || t('chat.lookAtUploads'), {
      selection,
      localPaths: attachments.map(({ path }) => path),
      attachedFiles: attachments.map(({ name }) => name),
    });
  });
}

/** Returns the files that arrived, and names the others in the transcript. */
async function upload(files: File[]): Promise<PickedDirectory[]> {
  const uploaded: PickedDirectory[] = [];
  for (const file of files) {
    const name = findFreeName(file.name, uploaded);
    try {
      uploaded.push({ name, path: await uploadFile(getState().config.appId, file, name) });
    } catch (error) {
      addNotice(t('chat.uploadFailed', { name, reason: messageOf(error) }), 'error');
    }
  }
  return uploaded;
}

/**
 * The server stores a file by name, so another one of that name would replace it, also under an
 * earlier message that still waits or whose run is reading it.
 */
function findFreeName(wanted: string, uploaded: PickedDirectory[]): string {
  const sent = userMessages().flatMap(({ localPaths = [] }) => localPaths);
  const paths = [...sent, ...uploaded.map(({ name }) => name)];
  const taken = new Set(paths.map((path) => path.split(/[\\/]/).at(-1)?.toLowerCase()));
  let name = wanted;
  for (let copy = 2; taken.has(name.toLowerCase()); copy++) name = `${copy}-${wanted}`;
  return name;
}
