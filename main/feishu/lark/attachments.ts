// Downloads the files of inbound messages to where the agent can open them.
import { saveInboundFile } from '../../im/inbound-files.ts';
import { type Download, type LarkRestClient, segment } from './client.ts';

export interface Attachment {
  messageId: string;
  key: string;
  type: 'image' | 'file';
  name?: string | undefined;
}

/** Runs at most `limit` tasks at once; the others wait in order. */
function createAsyncLimiter(limit: number) {
  const waiting: (() => void)[] = [];
  let running = 0;
  return async <T>(task: () => Promise<T>): Promise<T> => {
    if (running < limit) running++;
    else await new Promise<void>((resolve) => waiting.push(resolve));
    try {
      return await task();
    } finally {
      const next = waiting.shift();
      if (next) next();
      else running--;
    }
  };
}

const limitDownloads = createAsyncLimiter(3);

/** Resolves to the path of a new file. */
export const saveAttachment = (client: LarkRestClient, attachment: Attachment) =>
  limitDownloads(async () => {
    const { messageId, key, type, name } = attachment;
    const url = `/open-apis/im/v1/messages/${segment(messageId)}/resources/${segment(key)}`;
    const { buffer, contentType, fileName } = extractBufferFromResponse(
      await client.download(url, { type }),
    );
    const subtype = /^(?:image|audio|video)\/(\w+)/.exec(contentType ?? '')?.[1];
    return saveInboundFile('feishu', name || fileName || `${type}.${subtype ?? 'bin'}`, buffer);
  });

function extractBufferFromResponse({ data, headers }: Download) {
  if (!Buffer.isBuffer(data)) throw new Error('unrecognised resource response');
  return {
    buffer: data,
    contentType: headers['content-type'],
    fileName: readFileName(headers['content-disposition'] ?? ''),
  };
}

function readFileName(disposition: string): string | undefined {
  const name = /filename\*?=(?:UTF-8'')?"?([^";\n]+)/i.exec(disposition)?.[1]?.trim();
  try {
    return name && decodeURIComponent(name);
  } catch {
    return name;
  }
}
