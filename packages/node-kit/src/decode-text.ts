// Reads text files of the user. Many programs still write them in the old encoding of the system.
import { isUtf8 } from 'node:buffer';

export interface DecodedText {
  /** Without a byte order mark. */
  text: string;
  /** As in the Encoding Standard, which Python's names agree with: "utf-8", "windows-1252", … */
  encoding: string;
}

/** `locale` is that of the system: its language decides what the bytes leave open. */
export function decodeText(
  bytes: Uint8Array,
  locale = Intl.DateTimeFormat().resolvedOptions().locale,
): DecodedText {
  const encoding = findEncoding(bytes, locale);
  return { text: new TextDecoder(encoding).decode(bytes), encoding };
}

/** Whether the content is no text. */
export const isBinary = (bytes: Uint8Array): boolean =>
  !findUtf16(bytes) && bytes.subarray(0, 8000).includes(0);

function findEncoding(bytes: Uint8Array, locale: string): string {
  const utf16 = findUtf16(bytes);
  if (utf16) return utf16;
  if (isUtf8(bytes)) return 'utf-8';
  if (looksChinese(bytes, locale.startsWith('zh'))) return 'gb18030';
  // Only old formats of Mac programs end lines with a carriage return alone.
  return bytes.includes(0x0d) && !bytes.includes(0x0a) ? 'macintosh' : 'windows-1252';
}

function findUtf16([first, second]: Uint8Array): string | undefined {
  if (first === 0xff && second === 0xfe) return 'utf-16le';
  return first === 0xfe && second === 0xff ? 'utf-16be' : undefined;
}

/**
 * Chinese words are mostly two characters or more, so four bytes above ASCII in a row. European
 * letters with accents stand alone or in pairs. A pair may be either, as in "Größe": there the
 * language decides.
 */
function looksChinese(bytes: Uint8Array, isLikely: boolean): boolean {
  let chinese = 0;
  let other = 0;
  let length = 0;
  for (let index = 0; index <= bytes.length; index++) {
    if ((bytes[index] ?? 0) >= 0x80) {
      length++;
      continue;
    }
    const characters = Math.ceil(length / 2);
    if (length >= (isLikely ? 2 : 4)) chinese += characters;
    else other += characters;
    length = 0;
  }
  return chinese > other;
}
