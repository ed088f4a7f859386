// The images in a conversation's messages.
import { fitImage, type InlineImage, shrinkImage } from '../fit-image.ts';
import type { Message } from '../sessions/session-log.ts';

type UserPart = Extract<Message, { role: 'user' }>['content'][number];
type FilePart = Extract<UserPart, { type: 'file' }>;

/** Small enough for any model, and still readable. */
const smallEdge = 1_000;

export async function imagePart(image: InlineImage): Promise<FilePart> {
  const { mediaType, data } = await fitImage(image);
  return { type: 'file', mediaType, data: { type: 'data', data } };
}

export const countImages = (messages: readonly Message[]): number =>
  messages.flatMap(({ role, content }) =>
    role === 'user' ? content.filter(({ type }) => type === 'file') : [],
  ).length;

/** Replaces images with a placeholder, for a model that cannot see them. */
export const withoutImages = (messages: Message[]): Message[] =>
  messages.map((message) =>
    message.role === 'user'
      ? {
          ...message,
          content: message.content.map((part) =>
            part.type === 'file' ? { type: 'text', text: '(an image that you cannot see)' } : part,
          ),
        }
      : message,
  );

/** For a provider that has refused the images as they are. */
export const withSmallImages = (messages: Message[]): Promise<Message[]> =>
  Promise.all(
    messages.map(async (message) =>
      message.role === 'user'
        ? { ...message, content: await Promise.all(message.content.map(makeSmall)) }
        : message,
    ),
  );

async function makeSmall(part: UserPart): Promise<UserPart> {
  if (part.type !== 'file' || part.data.type !== 'data' || typeof part.data.data !== 'string') {
    return part;
  }
  const { mediaType } = part;
  const small = await shrinkImage({ mediaType, data: part.data.data }, smallEdge);
  return small
    ? { ...part, mediaType: small.mediaType, data: { type: 'data', data: small.data } }
    : part;
}
