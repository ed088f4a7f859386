// The images in a conversation's messages.
import { fitImage, type InlineImage, maxEdge, shrinkImage } from '../fit-image.ts';
import { inWorkspace, type Message } from '../sessions/session-log.ts';
import { type ImagePart, loadImage, pathOfImage } from '../sessions/stored-images.ts';

type UserMessage = Extract<Message, { role: 'user' }>;
type UserPart = UserMessage['content'][number];

/** Small enough for any model, and still readable. */
const smallEdge = 1_000;

/** Each call sends the newest images again, at most this many. */
const maxSent = 7;
/** So many are left out at a time. Until the next ones are, the provider's cache still applies. */
const batchSize = 4;
/** An agent may look at a whole folder of photos in one step. */
const maxAtOnce = 20;

export async function imagePart(image: InlineImage): Promise<ImagePart> {
  const { mediaType, data } = await fitImage(image);
  return { type: 'file', mediaType, data: { type: 'data', data } };
}

/** For an image from a tool, mostly a screenshot. As a JPEG it is a fraction of the size. */
export async function screenshotPart(image: InlineImage): Promise<ImagePart> {
  const jpeg = image.mediaType === 'image/png' ? await shrinkImage(image, maxEdge) : undefined;
  return imagePart(jpeg && jpeg.data.length < image.data.length ? jpeg : image);
}

/**
 * The older images, which are not sent any more. Those of the user's latest request always are, and what a
 * tool has shown last: the agent has not seen it yet.
 */
export function omittedImages(messages: readonly Message[]): Set<UserPart> {
  const withImages = messages.filter(
    (message): message is UserMessage =>
      message.role === 'user' && message.content.some(({ type }) => type === 'file'),
  );
  // What a tool has shown to the model has no text.
  const asked = withImages.findLast(({ content }) => content.some(({ type }) => type === 'text'));
  const imagesIn = ({ content }: UserMessage) => content.filter(({ type }) => type === 'file');
  const surplus = withImages.flatMap(imagesIn).length - maxSent;
  const oldest = withImages
    .flatMap(imagesIn)
    .slice(0, Math.ceil(Math.max(0, surplus) / batchSize) * batchSize);
  const shown = withImages.at(-1)?.content.slice(-maxAtOnce);
  return new Set(oldest.filter((part) => !asked?.content.includes(part) && !shown?.includes(part)));
}

/** Loads the newest images, and puts a short text in place of the others. */
export function withRecentImages(messages: readonly Message[], folder: string): Promise<Message[]> {
  const omitted = omittedImages(messages);
  const load = async (part: UserPart): Promise<UserPart> => {
    if (part.type !== 'file') return part;
    const image = omitted.has(part) ? undefined : await loadImage(folder, part);
    const path = inWorkspace(pathOfImage(folder, part) ?? '');
    const place = path && `, kept as ${path}`;
    return image ?? { type: 'text', text: `(an image left out for newer ones${place})` };
  };
  return Promise.all(
    messages.map(async (message) =>
      message.role === 'user'
        ? { ...message, content: await Promise.all(message.content.map(load)) }
        : message,
    ),
  );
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
