// A publisher's screenshot may be a photo, with a location or a name in its metadata, or a file
// made to attack a viewer. Only its pixels are kept: it is decoded and encoded again.
import { readFile } from 'node:fs/promises';
import { createRequire } from 'node:module';
import { inflateSync } from 'node:zlib';
import decodeWebp, { init as initWebpDecoder } from '@jsquash/webp/decode.js';
import encodeWebp, { init as initWebpEncoder } from '@jsquash/webp/encode.js';
import jpeg from 'jpeg-js';
import { PNG } from 'pngjs';
import { ApiError } from './errors.ts';

/** A small file can declare a huge image. This admits a 6K screen. */
const MAX_MEGAPIXELS = 25;
const QUALITY = 90;

const formats = [
  { type: 'image/png', signature: /^\x89PNG/, reencode: reencodePng },
  { type: 'image/jpeg', signature: /^\xff\xd8/, reencode: reencodeJpeg },
  { type: 'image/webp', signature: /^RIFF.{4}WEBP/s, reencode: reencodeWebp },
];

export const readDataUrl = (dataUrl: string) => ({
  content_type: dataUrl.slice('data:'.length, dataUrl.indexOf(';')),
  bytes: Buffer.from(dataUrl.slice(dataUrl.indexOf(',') + 1), 'base64'),
});

/** The result's type is that of the content, whatever the given data URL claims. */
export async function reencodeImage(dataUrl: string): Promise<string> {
  const given = readDataUrl(dataUrl).bytes;
  const format = formats.find(({ signature }) => signature.test(given.toString('latin1', 0, 12)));
  try {
    if (format)
      return `data:${format.type};base64,${(await format.reencode(given)).toString('base64')}`;
  } catch {
    // Damaged, animated or too large: the message below covers them all.
  }
  throw new ApiError(
    422,
    'E_BAD_IMAGE',
    `The preview must be a still PNG, JPEG or WebP image of at most ${MAX_MEGAPIXELS} megapixels.`,
  );
}

function reencodePng(image: Buffer): Buffer {
  const compressed: Buffer[] = [];
  let [at, pixels] = [8, 0];
  for (let type = ''; type !== 'IEND'; ) {
    const end = at + 8 + image.readUInt32BE(at);
    type = image.toString('latin1', at + 4, at + 8);
    if (type === 'IHDR')
      pixels = checkSize(image.readUInt32BE(at + 8), image.readUInt32BE(at + 12));
    if (type === 'IDAT') compressed.push(image.subarray(at + 8, end));
    at = end + 4;
  }
  // The decoder inflates an interlaced image without any limit. A pixel has at most 8 bytes, and
  // each row one more.
  inflateSync(Buffer.concat(compressed), { maxOutputLength: pixels * 9 });
  return PNG.sync.write(PNG.sync.read(image.subarray(0, at)));
}

function reencodeJpeg(image: Buffer): Buffer {
  const { width, height, data } = jpeg.decode(image, { maxResolutionInMP: MAX_MEGAPIXELS });
  // The encoder would write back the EXIF data and comments that the decoder's result carries.
  return jpeg.encode({ width, height, data }, QUALITY).data;
}

let webpCodecs: Promise<unknown> | undefined;

async function reencodeWebp(image: Buffer): Promise<Buffer> {
  checkSize(...readWebpSize(image));
  webpCodecs ??= Promise.all([
    loadWasm('dec/webp_dec').then(initWebpDecoder),
    loadWasm('enc/webp_enc_simd').then(initWebpEncoder),
  ]);
  await webpCodecs;
  const pixels = await decodeWebp(new Uint8Array(image).buffer);
  return Buffer.from(await encodeWebp(pixels, { quality: QUALITY }));
}

/** Left to themselves, the codecs `fetch` their files, which Node cannot do for a file URL. */
async function loadWasm(name: string) {
  const path = createRequire(import.meta.url).resolve(`@jsquash/webp/codec/${name}.wasm`);
  return { wasmBinary: new Uint8Array(await readFile(path)).buffer };
}

/** From the first chunk: the canvas of an extended file, a lossless frame or a lossy one. */
function readWebpSize(image: Buffer): [width: number, height: number] {
  const type = image.toString('latin1', 12, 16);
  if (type === 'VP8X') return [image.readUIntLE(24, 3) + 1, image.readUIntLE(27, 3) + 1];
  if (type === 'VP8 ') return [image.readUInt16LE(26) & 0x3fff, image.readUInt16LE(28) & 0x3fff];
  if (type !== 'VP8L') throw new Error('unknown WebP layout');
  const bits = image.readUInt32LE(21);
  return [(bits & 0x3fff) + 1, ((bits >>> 14) & 0x3fff) + 1];
}

/** Returns the number of pixels. */
function checkSize(width: number, height: number): number {
  if (width * height > MAX_MEGAPIXELS * 1e6) throw new Error('too many pixels');
  return width * height;
}
