// A publisher's screenshot may be a photo, with a location or a name in its metadata. Each format is
// rebuilt from only the parts that are needed to show it.

const pngChunks = ['IHDR', 'PLTE', 'tRNS', 'gAMA', 'sRGB', 'IDAT', 'IEND'];
const webpChunks = ['VP8X', 'VP8 ', 'VP8L', 'ALPH', 'ANIM', 'ANMF'];
/** The bits of `VP8X` that announce an ICC profile, EXIF and XMP. */
const WEBP_METADATA_FLAGS = 0b10_1100;
const jpeg = { startOfScan: 0xda, endOfImage: 0xd9, app0: 0xe0, adobeColors: 0xee };

/** Undefined unless the data URL holds a well-formed PNG, JPEG or WebP image. */
export function readCleanImage(dataUrl = ''): { content_type: string; bytes: Buffer } | undefined {
  const given = Buffer.from(dataUrl.slice(dataUrl.indexOf(',') + 1), 'base64');
  const start = given.toString('latin1', 0, 12);
  try {
    if (start.startsWith('\x89PNG')) return { content_type: 'image/png', bytes: cleanPng(given) };
    if (start.startsWith('\xff\xd8'))
      return { content_type: 'image/jpeg', bytes: cleanJpeg(given) };
    if (/^RIFF.{4}WEBP/s.test(start))
      return { content_type: 'image/webp', bytes: cleanWebp(given) };
  } catch {
    // A length field points past the end.
  }
  return undefined;
}

function cleanPng(image: Buffer): Buffer {
  const kept = [image.subarray(0, 8)];
  for (let at = 8, type = ''; type !== 'IEND'; ) {
    const end = at + 12 + image.readUInt32BE(at);
    type = image.toString('latin1', at + 4, at + 8);
    if (pngChunks.includes(type)) kept.push(image.subarray(at, end));
    at = end;
  }
  return Buffer.concat(kept);
}

function cleanJpeg(image: Buffer): Buffer {
  const kept = [image.subarray(0, 2)];
  let at = 2;
  while (image.readUInt8(at + 1) !== jpeg.endOfImage) {
    const marker = image.readUInt8(at + 1);
    let end = at + 2 + image.readUInt16BE(at + 2);
    if (marker === jpeg.startOfScan) while (!isJpegMarker(image.readUInt16BE(end))) end++;
    if (marker <= jpeg.app0 || marker === jpeg.adobeColors) kept.push(image.subarray(at, end));
    at = end;
  }
  return Buffer.concat([...kept, image.subarray(at, at + 2)]);
}

/** Inside a scan, FF00 is an escaped byte and FFD0 to FFD7 are restart points. */
const isJpegMarker = (pair: number) =>
  pair > 0xff00 && pair < 0xffff && (pair < 0xffd0 || pair > 0xffd7);

function cleanWebp(image: Buffer): Buffer {
  const kept = [image.subarray(0, 12)];
  for (let at = 12; at < 8 + image.readUInt32LE(4); ) {
    const [type, size] = [image.toString('latin1', at, at + 4), image.readUInt32LE(at + 4)];
    const end = at + 8 + size + (size % 2);
    if (type === 'VP8X') image.writeUInt8(image.readUInt8(at + 8) & ~WEBP_METADATA_FLAGS, at + 8);
    if (webpChunks.includes(type)) kept.push(image.subarray(at, end));
    at = end;
  }
  const clean = Buffer.concat(kept);
  clean.writeUInt32LE(clean.length - 8, 4);
  return clean;
}
