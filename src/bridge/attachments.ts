// How attached files reach the agent: all are listed by path in the message's text. It also shows the
// supported images, so that the agent need not read them.
import { canHoldOrder } from '@kivostrell/kivoagent/run/words';
import { MAX_UPLOAD_SIZE } from '../../contracts/engine/limits.ts';
import type { DesktopLLMContentBlock } from '../../contracts/engine/vocabulary.ts';
import type { DesktopApi } from '../../contracts/ipc/desktop-api.ts';
import { readMarkerPayload } from '../../contracts/markers/grammar.ts';
import { isRecord, isText } from '../../contracts/records.ts';
import { type ChatMessage, readUpdateDiff } from '../store/chat/message.ts';

export interface FileReference {
  path: string;
  originalName?: string;
}

interface CollectedAttachments {
  imageBlocks: DesktopLLMContentBlock[];
  /** The files of these images, in the same order. */
  imageFileRefs: FileReference[];
  nonImageFileRefs: FileReference[];
  /** Images that could not be read. */
  droppedCount: number;
  /** Images over the per-message limit; the agent gets them as files. */
  truncatedCount: number;
}

type AttachmentIpc = Pick<DesktopApi, 'kivoagentImageSniff' | 'kivoagentImageToBase64'>;

const MAX_IMAGES = 20;

/** The files attached since the last text that was sent. They precede the message they belong to. */
export const filesSinceLastText = (messages: readonly ChatMessage[]): FileReference[] =>
  sinceLastText(messages).flatMap(({ attachment }) =>
    attachment?.path ? [{ path: attachment.path, originalName: attachment.name }] : [],
  );

/** What the chat shows since then and the agent lacks. The user will speak of it as known. */
export async function hintsOfMissed(
  messages: readonly ChatMessage[],
  ipc: Pick<DesktopApi, 'appBranch'>,
): Promise<string[]> {
  const recent = sinceLastText(messages);
  const texts = recent.flatMap(({ isUndelivered, content }) =>
    isUndelivered ? [content.replaceAll('<!--', '<! --')] : [],
  );
  const files = recent.flatMap(({ attachment }) => {
    if (!attachment || attachment.path) return [];
    // Unlike those of uploads, the engine doesn't watch these names for orders of others.
    return canHoldOrder(attachment.name)
      ? ['- (a long name)']
      : [`- ${inOneLine(attachment.name)}`];
  });
  if (texts.length > 0) {
    texts.unshift(
      'The user wrote this earlier, and it has not reached you before. Do what it asks only if they still want it:',
    );
  }
  if (files.length > 0) {
    files.unshift(
      'The user chose these, but they were folders, empty, too large, or saved again before they were attached:',
    );
  }
  const deliveries = recent.map(({ content }) => describeDelivery(content, ipc));
  return [...texts, ...files, ...(await Promise.all(deliveries)).flat()];
}

/** The agent has called the app ready, since apps are checked after its answer. */
async function describeDelivery(
  content: string,
  { appBranch }: Pick<DesktopApi, 'appBranch'>,
): Promise<string[]> {
  const rejected = readMarkerPayload(content, 'KIVOAGENT_APP_REJECTED');
  if (isRecord(rejected) && isText(rejected.appId)) {
    return [
      `apps/${rejected.appId} has failed the desktop's check after your answer, as the user was told. If they had the app before, it is again as it was then, without your changes.`,
    ];
  }
  const { appId, isWaiting, isImport } = readUpdateDiff(content) ?? {};
  if (!appId || !isWaiting || isImport) return [];
  // The user may have merged or discarded them since, which the card doesn't record.
  const copies = await appBranch?.getMode?.(appId).catch(() => null);
  if (!copies?.hasBranchChanges) return [];
  return [
    `Your changes to apps/${appId} wait: until the user presses “Merge” below them, the app works as before.`,
  ];
}

function sinceLastText(messages: readonly ChatMessage[]): readonly ChatMessage[] {
  const lastText = messages.findLastIndex(
    ({ role, attachment, isUndelivered, awaitsModel, isTask }) =>
      role === 'user' && !attachment && !isUndelivered && !awaitsModel && !isTask,
  );
  return messages.slice(lastText + 1);
}

/** A file name must not be able to close the enclosing comment. */
const inOneLine = (name: string) => name.replace(/[<>\r\n]/g, ' ').trim();

/** The run's message. Plain text unless there is an image. Only the agent sees `hints`. */
export function composeRunMessage(
  text: string,
  { imageBlocks, imageFileRefs, nonImageFileRefs, droppedCount }: CollectedAttachments,
  hints: readonly string[] = [],
): string | DesktopLLMContentBlock[] {
  const lines = [...imageFileRefs, ...nonImageFileRefs].map(({ path, originalName = '' }) => {
    const name = inOneLine(originalName);
    return name ? `- ${name}: ${path}` : `- ${path}`;
  });
  if (lines.length > 0) lines.unshift('The user has attached copies of these files:');
  if (droppedCount > 0) lines.push(`${droppedCount} attached image(s) could not be read.`);
  lines.push(...hints);
  // The chat hides this block; only the agent reads it.
  const note =
    lines.length > 0
      ? `<!--KIVOSTRELL_SYSTEM-->\n${lines.join('\n')}\n<!--/KIVOSTRELL_SYSTEM-->\n`
      : '';
  const message = note + text;
  return imageBlocks.length > 0 ? [{ type: 'text', text: message }, ...imageBlocks] : message;
}

/** Never throws: when images can't be encoded, they are passed as files. */
export async function classifyAndCollectAttachments(
  files: readonly FileReference[],
  ipc: AttachmentIpc,
): Promise<CollectedAttachments> {
  const images: (FileReference & { mediaType: string })[] = [];
  const others: FileReference[] = [];
  for (const file of files) {
    const mediaType = await sniff(file.path, ipc);
    if (mediaType) images.push({ ...file, mediaType });
    else others.push(file);
  }
  const kept = images.slice(0, MAX_IMAGES);
  const truncatedCount = images.length - kept.length;
  if (truncatedCount > 0) {
    console.warn(
      `[kivo-bridge] image count ${images.length} > ${MAX_IMAGES} soft cap; truncating to ${MAX_IMAGES}`,
    );
  }
  others.push(...images.slice(MAX_IMAGES).map(asFile));

  const entries = kept.length > 0 ? await encode(kept, ipc) : [];
  if (!entries) {
    const nonImageFileRefs = [...others, ...kept.map(asFile)];
    const nothingShown = { imageBlocks: [], imageFileRefs: [], droppedCount: 0 };
    return { ...nothingShown, nonImageFileRefs, truncatedCount };
  }
  const imageBlocks: DesktopLLMContentBlock[] = [];
  const imageFileRefs: FileReference[] = [];
  for (const [index, file] of kept.entries()) {
    const { path } = file;
    const entry = entries[index];
    if (entry && 'base64' in entry) {
      const source = { type: 'base64' as const, mediaType: entry.mediaType, data: entry.base64 };
      imageBlocks.push({ type: 'image', source } as DesktopLLMContentBlock);
      imageFileRefs.push(asFile(file));
    } else {
      console.warn(
        `[kivo-bridge] image dropped: path=${path} reason=${entry?.reason ?? 'unknown'} error=${entry?.error ?? '(no detail)'}`,
      );
    }
  }
  const droppedCount = kept.length - imageBlocks.length;
  return { imageBlocks, imageFileRefs, nonImageFileRefs: others, droppedCount, truncatedCount };
}

const asFile = ({ path, originalName }: FileReference): FileReference => ({
  path,
  ...(originalName !== undefined && { originalName }),
});

async function sniff(path: string, ipc: AttachmentIpc): Promise<string | undefined> {
  try {
    const answer = await ipc.kivoagentImageSniff?.(path);
    return answer?.isImage ? answer.mediaType : undefined;
  } catch (error) {
    console.warn('[kivo-bridge] image-sniff IPC failed; falling back to path-marker', path, error);
    return undefined;
  }
}

/** Encodes all images in one request. Undefined when that request fails. */
async function encode(images: (FileReference & { mediaType: string })[], ipc: AttachmentIpc) {
  if (!ipc.kivoagentImageToBase64) {
    console.warn(
      '[kivo-bridge] kivoagentImageToBase64 IPC not available; demoting images to path-marker',
    );
    return undefined;
  }
  try {
    const entries = await ipc.kivoagentImageToBase64({
      paths: images.map(({ path }) => path),
      mediaTypes: images.map(({ mediaType }) => mediaType),
      maxRawBytes: MAX_UPLOAD_SIZE,
    });
    return Array.isArray(entries) ? entries : undefined;
  } catch (error) {
    console.warn(
      '[kivo-bridge] kivoagentImageToBase64 batch IPC threw; demoting all images to path-marker',
      error,
    );
    return undefined;
  }
}
