import { normalizeClipboardWriteInput } from '../../contracts/requests/clipboard.ts';
import { getDesktop } from '../core/desktop.ts';

const pngSignature = Buffer.from('89504e470d0a1a0a', 'hex');

/** Copies a text or a PNG image. Throws for anything else. */
export async function writeClipboardPayload(
  input: unknown,
  options: { requireValue?: boolean; html?: string | undefined } = {},
): Promise<{ ok: true; type: 'text/plain' | 'image/png' }> {
  const content = normalizeClipboardWriteInput(input, options);
  const { clipboard } = getDesktop();
  if (content.kind === 'text') {
    await clipboard.writeText(content.text, options.html);
    return { ok: true, type: 'text/plain' };
  }
  const png = Buffer.from(content.imagePngBase64, 'base64');
  if (!png.subarray(0, pngSignature.length).equals(pngSignature)) {
    throw new Error('Invalid PNG clipboard payload');
  }
  await clipboard.writeImage(png);
  return { ok: true, type: 'image/png' };
}
