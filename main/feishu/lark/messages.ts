// Sending messages and uploading their files.
import { once } from 'node:events';
import { createReadStream } from 'node:fs';
import { basename, extname } from 'node:path';
import type { LarkClient } from '@kivostrell/feishu-bridge';
import { ownValue } from '../../../contracts/records.ts';

export interface NewMessage {
  receiveId: string;
  /** `chat_id` by default. */
  receiveIdType?: string;
  type: 'post' | 'text' | 'image' | 'file' | 'interactive';
  /** A JSON text. */
  content: string;
  threadId?: string | undefined;
  /** The platform drops a second message with the same one. */
  uuid?: string | undefined;
}

const IMAGE_EXTENSIONS = ['.png', '.jpg', '.jpeg', '.gif', '.bmp', '.webp'];
const FILE_TYPES = {
  '.pdf': 'pdf',
  '.doc': 'doc',
  '.docx': 'doc',
  '.xls': 'xls',
  '.xlsx': 'xls',
  '.csv': 'xls',
  '.ppt': 'ppt',
  '.pptx': 'ppt',
  '.mp4': 'mp4',
  '.opus': 'opus',
  '.ogg': 'opus',
};

export const isImagePath = (path: string) => IMAGE_EXTENSIONS.includes(extname(path).toLowerCase());

const paragraphOf = (text: string) => [[{ tag: 'md', text }]];

/** The content of a `post` that shows markdown. */
export const buildMarkdownContent = (text: string) =>
  JSON.stringify({ zh_cn: { content: paragraphOf(text) } });

/** The same with an empty title, as the connector sends it. */
export const buildPostContent = (text: string) =>
  JSON.stringify({ zh_cn: { title: '', content: paragraphOf(text) } });

export async function createMessage(
  client: LarkClient,
  { receiveId, receiveIdType = 'chat_id', type, content, threadId, uuid }: NewMessage,
): Promise<{ messageId: string; chatId: string }> {
  const created = await client.request<{ message_id: string; chat_id: string }>({
    method: 'POST',
    url: '/open-apis/im/v1/messages',
    params: { receive_id_type: receiveIdType },
    data: {
      receive_id: receiveId,
      msg_type: type,
      content,
      ...(threadId && { thread_id: threadId }),
      ...(uuid && { uuid }),
    },
  });
  if (!created.message_id) throw new Error('Feishu message.create returned empty message_id');
  return { messageId: created.message_id, chatId: created.chat_id ?? '' };
}

export const uploadImage = (client: LarkClient, path: string) =>
  upload(client, 'image', path, { image_type: 'message' });

export const uploadFile = (client: LarkClient, path: string, name = basename(path)) =>
  upload(client, 'file', path, {
    file_type: ownValue(FILE_TYPES, extname(name).toLowerCase()) ?? 'stream',
    file_name: name,
  });

async function upload(
  client: LarkClient,
  kind: 'image' | 'file',
  path: string,
  fields: Record<string, string>,
): Promise<{ mediaId: string }> {
  const stream = createReadStream(path);
  try {
    // Otherwise an unreadable file would fail before the request listens for errors.
    await once(stream, 'ready');
    const keys = await client.request<Record<string, string>>({
      method: 'POST',
      url: `/open-apis/im/v1/${kind}s`,
      data: { ...fields, [kind]: stream },
      isMultipart: true,
    });
    const mediaId = keys[`${kind}_key`];
    if (!mediaId) throw new Error(`Feishu ${kind} upload returned empty ${kind}_key`);
    return { mediaId };
  } finally {
    stream.destroy();
  }
}
