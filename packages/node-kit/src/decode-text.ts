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

function findEncoding(bytes: Uint8Array, locale: string): string {
  if (bytes[0] === 0xff && bytes[1] === 0xfe) return 'utf-16le';
  if (bytes[0] === 0xfe && bytes[1] === 0xff) return 'utf-16be';
  if (isUtf8(bytes)) return 'utf-8';
  const isChinese =
    consistsOfLongRuns(bytes) || (locale.startsWith('zh') && isValid(bytes, 'gb18030'));
  return isChinese ? 'gb18030' : 'windows-1252';
}

/**
 * Chinese words are mostly two characters or more, so four bytes above ASCII in a row. European
 * letters with accents stand alone or in pairs, which may also be valid Chinese, as in "Größe".
 */
function consistsOfLongRuns(bytes: Uint8Array): boolean {
  let inLongRuns = 0;
  let inShortRuns = 0;
  let length = 0;
  for (let index = 0; index <= bytes.length; index++) {
    if ((bytes[index] ?? 0) >= 0x80) {
      length++;
      continue;
    }
    if (length >= 4) inLongRuns += length;
    else inShortRuns += length;
    length = 0;
  }
  return inLongRuns > inShortRuns;
}

function isValid(bytes: Uint8Array, encoding: string): boolean {
  try {
    new TextDecoder(encoding, { fatal: true }).decode(bytes);
    return true;
  } catch {
    return false;
  }
}
