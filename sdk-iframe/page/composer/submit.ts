import type { PickedDirectory } from '../../../contracts/authoring/page-messages.ts';
import { messageOf } from '../../../contracts/message-of.ts';
import { addNotice, userMessages } from '../items.ts';
import { takeSelection } from '../prompt/selection.ts';
import { sendMessage } from '../prompt/send-message.ts';
import { uploadFile } from '../server-api.ts';
import { getState, type PageState, setState, whileWaiting } from '../state.ts';
import { t } from '../texts/catalog.ts';
import { hasComposerInput } from './input.ts';
import { holdMessage } from './take-over.ts';

type ComposerInput = Pick<PageState, 'draft' | 'files' | 'folders' | 'selection'>;

/** A later message must not overtake one whose files are still being uploaded. */
let lastSubmit: Promise<void> = Promise.resolve();
/** What such messages consist of, until the transcript shows them. */
const uploading = new Map<ComposerInput, AbortController>();

/** Empties the composer and sends what it held. Settles once that is on its way. */
export function submitComposer({ isBuildRequest = false } = {}): Promise<void> {
  const state = getState();
  if (state.isReadOnly || !hasComposerInput(state) || holdMessage()) return lastSubmit;
  const { draft, files, folders } = state;
  const selection = takeSelection();
  const text = draft.trim() || (selection.length > 0 ? t('chat.changeSelection') : '');
  const input = { draft, files, folders, selection };
  const controller = new AbortController();
  uploading.set(input, controller);
  setState({ draft: '', files: [], folders: [] });
  lastSubmit = lastSubmit.then(async () => {
    const uploaded = await whileWaiting(upload(files, controller.signal));
    const attachments = [...uploaded, ...folders];
    if (!uploading.delete(input) || (!text && attachments.length === 0)) return;
    sendMessage(text || t('chat.lookAtUploads'), {
      selection,
      localPaths: attachments.map(({ path }) => path),
      attachedFiles: attachments.map(({ name }) => name),
      isBuildRequest,
    });
  });
  return lastSubmit;
}

/** Puts the messages that are still being uploaded back into the composer, for a stop. */
export function takeBackUploads(): void {
  const inputs: ComposerInput[] = [...uploading.keys(), getState()];
  for (const controller of uploading.values()) controller.abort();
  uploading.clear();
  lastSubmit = Promise.resolve();
  const drafts = inputs.map(({ draft }) => draft).filter(Boolean);
  setState({
    draft: drafts.join('\n'),
    files: inputs.flatMap(({ files }) => files),
    folders: inputs.flatMap(({ folders }) => folders),
    selection: inputs.flatMap(({ selection }) => selection),
  });
}

/** Returns the files that arrived, and names the others in the transcript. */
async function upload(files: File[], signal: AbortSignal): Promise<PickedDirectory[]> {
  const uploaded: PickedDirectory[] = [];
  for (const file of files) {
    if (signal.aborted) break;
    const name = findFreeName(file.name, uploaded);
    try {
      const path = await uploadFile(getState().config.appId, file, name, signal);
      uploaded.push({ name, path });
    } catch (error) {
      if (signal.aborted) break;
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
