// Scales images down to what providers accept. One that is too large would fail every later request
// of its conversation.
import { messageOf } from '@kivostrell/node-kit/message-of';

export interface InlineImage {
  mediaType: string;
  /** Base64. */
  data: string;
}

/** The strictest limits of the common providers: pixels of the longer side, and base64 characters. */
export const maxEdge = 2_000;
const maxLength = 5_000_000;
/** A small file can declare a huge image, which would need four bytes for each pixel. */
const maxPixels = 100_000_000;

/** Returns the image unchanged if it is small enough and stands upright, or cannot be read. */
export async function fitImage(image: InlineImage): Promise<InlineImage> {
  const { imageDimensionsFromData } = await import('image-dimensions');
  const bytes = Buffer.from(image.data, 'base64');
  const size = imageDimensionsFromData(bytes);
  const isSmall = !size || Math.max(size.width, size.height) <= maxEdge;
  // A camera's photo can lie on its side, with a note on how to turn it. Models don't read that.
  const isPhoto = bytes.subarray(0, 100).includes('Exif\0\0');
  if (isSmall && !isPhoto && image.data.length <= maxLength) return image;
  return (await shrinkImage(image, maxEdge)) ?? image;
}

/** The image as a JPEG with at most `edge` pixels on its longer side. */
export async function shrinkImage(
  { data }: InlineImage,
  edge: number,
): Promise<InlineImage | undefined> {
  try {
    const bytes = Buffer.from(data, 'base64');
    const { imageDimensionsFromData } = await import('image-dimensions');
    const declared = imageDimensionsFromData(bytes);
    if (!declared || declared.width * declared.height > maxPixels) return undefined;
    const { createCanvas, loadImage } = await import('@napi-rs/canvas');
    const image = await loadImage(bytes);
    const scale = Math.min(1, edge / Math.max(image.width, image.height));
    const width = Math.max(1, Math.round(image.width * scale));
    const height = Math.max(1, Math.round(image.height * scale));
    const canvas = createCanvas(width, height);
    const context = canvas.getContext('2d');
    // JPEG has no transparency.
    context.fillStyle = 'white';
    context.fillRect(0, 0, width, height);
    context.imageSmoothingQuality = 'high';
    context.drawImage(image, 0, 0, width, height);
    const jpeg = await canvas.encode('jpeg', 85);
    return { mediaType: 'image/jpeg', data: jpeg.toString('base64') };
  } catch (error) {
    console.warn('[kivoagent] an image could not be made smaller:', messageOf(error));
    return undefined;
  }
}
