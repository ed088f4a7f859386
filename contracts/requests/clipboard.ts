import { isRecord } from '../records.ts';

/** What shell and app pages can copy: text, or a PNG image as base64 or data URI. */
export type ClipboardWriteInput = string | { text?: string; imagePngBase64?: string };

type ClipboardContent =
  { kind: 'text'; text: string } | { kind: 'image'; imagePngBase64: string; byteLength: number };

const maxImageMiB = 32;
const maxImageBytes = maxImageMiB * 1024 * 1024;
/** Allows for base64 overhead and line breaks. */
const maxImageTextLength = maxImageBytes * 1.5;
const dataUriStart = 'data:image/png;base64,';

/** Throws for what can't be copied. Without `requireValue` a missing text clears the clipboard. */
export function normalizeClipboardWriteInput(
  input: unknown,
  { requireValue = true }: { requireValue?: boolean } = {},
): ClipboardContent {
  const image = normalizePngClipboardPayload(input);
  if (image) return image;
  const text = isRecord(input) ? input.text : input;
  if (typeof text === 'string') return { kind: 'text', text };
  if (requireValue || (text !== undefined && text !== null)) {
    throw new Error('Clipboard payload must be a text or a PNG image');
  }
  return { kind: 'text', text: '' };
}

/**
 * Decodes the image of a clipboard write; undefined if there is none. Does not verify that it is a
 * PNG.
 */
function normalizePngClipboardPayload(
  input: unknown,
): Extract<ClipboardContent, { kind: 'image' }> | undefined {
  const given = isRecord(input) ? input.imagePngBase64 : undefined;
  if (typeof given !== 'string' || given.trim() === '') return undefined;
  const tooLarge = `PNG clipboard payload exceeds ${maxImageMiB}MB limit`;
  if (given.length > maxImageTextLength) throw new Error(tooLarge);
  const payload = given.trim();
  const isDataUri = payload.startsWith('data:');
  if (isDataUri && !payload.startsWith(dataUriStart)) {
    throw new Error('PNG clipboard payload must be a data:image/png;base64 URI');
  }
  const imagePngBase64 = payload.slice(isDataUri ? dataUriStart.length : 0).replace(/\s+/g, '');
  if (imagePngBase64.length % 4 !== 0 || !/^[A-Za-z0-9+/]+={0,2}$/.test(imagePngBase64)) {
    throw new Error('PNG clipboard payload is not valid base64');
  }
  const padding = imagePngBase64.endsWith('==') ? 2 : Number(imagePngBase64.endsWith('='));
  const byteLength = (imagePngBase64.length / 4) * 3 - padding;
  if (byteLength > maxImageBytes) throw new Error(tooLarge);
  return { kind: 'image', imagePngBase64, byteLength };
}
