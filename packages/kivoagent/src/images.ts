/** The image formats that model providers accept. */
export const imageTypes = ['image/png', 'image/jpeg', 'image/gif', 'image/webp'] as const;
export type ImageMediaType = (typeof imageTypes)[number];

export type ImageSniff = { isImage: true; mediaType: ImageMediaType } | { isImage: false };

/** The magic bytes of each format, with their offsets. */
const signatures: [ImageMediaType, ...[number, string][]][] = [
  ['image/png', [0, '\x89PNG\r\n\x1a\n']],
  ['image/jpeg', [0, '\xff\xd8\xff']],
  ['image/gif', [0, 'GIF87a']],
  ['image/gif', [0, 'GIF89a']],
  ['image/webp', [0, 'RIFF'], [8, 'WEBP']],
];

/** Detects the format from the first 12 bytes. */
export function sniffImageMime(bytes: Uint8Array): ImageSniff {
  const start = Buffer.from(bytes.subarray(0, 12)).toString('latin1');
  const found = signatures.find(([, ...marks]) =>
    marks.every(([at, mark]) => start.startsWith(mark, at)),
  );
  return found ? { isImage: true, mediaType: found[0] } : { isImage: false };
}
