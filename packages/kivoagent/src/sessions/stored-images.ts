// The images of a conversation: files in a folder beside its log, in which only their names stand.
import { createHash } from 'node:crypto';
import { existsSync } from 'node:fs';
import { mkdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { atomicWrite } from '@kivostrell/node-kit/atomic-write';
import type { Message } from './session-log.ts';

type UserPart = Extract<Message, { role: 'user' }>['content'][number];
export type ImagePart = Extract<UserPart, { type: 'file' }>;
type InlinePart = ImagePart & { data: { type: 'data' } };

const isInline = (part: UserPart): part is InlinePart =>
  part.type === 'file' && part.data.type === 'data';

/** Whether an image is in the message itself. */
export const containsImage = ({ role, content }: Message): boolean =>
  role === 'user' && content.some(isInline);

/**
 * Replaces each image in the messages with a reference to its file. One message after another: an older
 * version may have left hundreds of images, which would block the process together.
 */
export async function storeImages(
  folder: string,
  messages: readonly Message[],
): Promise<Message[]> {
  const stored: Message[] = [];
  for (const message of messages) {
    if (message.role === 'user' && containsImage(message)) {
      const content = message.content.map((part) => (isInline(part) ? store(folder, part) : part));
      stored.push({ ...message, content: await Promise.all(content) });
    } else stored.push(message);
  }
  return stored;
}

async function store(folder: string, part: InlinePart): Promise<ImagePart> {
  const { data } = part.data;
  const bytes = typeof data === 'string' ? Buffer.from(data, 'base64') : data;
  const hash = createHash('sha256').update(bytes).digest('hex').slice(0, 32);
  const name = `${hash}.${part.mediaType.replace(/^.*\/|\W/g, '')}`;
  if (!existsSync(join(folder, name))) {
    await mkdir(folder, { recursive: true });
    await atomicWrite(join(folder, name), bytes, { mode: 0o600 });
  }
  return { ...part, data: { type: 'reference', reference: { name } } };
}

/** Undefined for an image that is not stored. */
export function pathOfImage(folder: string, { data }: ImagePart): string | undefined {
  return data.type === 'reference' ? join(folder, data.reference.name ?? '') : undefined;
}

/** The image with its content; undefined if its file is gone. */
export async function loadImage(folder: string, part: ImagePart): Promise<ImagePart | undefined> {
  const path = pathOfImage(folder, part);
  if (!path) return part;
  const bytes = await readFile(path).catch(() => undefined);
  return bytes && { ...part, data: { type: 'data', data: bytes.toString('base64') } };
}
