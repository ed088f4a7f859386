// Reads text files of the user. Many programs still write them in the old encoding of the system.
import { isUtf8 } from 'node:buffer';

export interface DecodedText {
  /** Without a byte order mark. */
  text: string;
  /** As in the Encoding Standard, which Python's names agree with: "utf-8", "windows-1252", … */
  encoding: string;
  /** Others in which the bytes make about as much sense, such as those of a short list of names. */
  otherEncodings: string[];
}

/** The detector's names for them. The most common come first. */
const encodings: Record<string, string> = {
  'windows-1252': 'windows-1252',
  'windows-1250': 'windows-1250',
  'iso-8859-2': 'iso-8859-2',
  'windows-1251': 'windows-1251',
  'windows-1253': 'windows-1253',
  'windows-1254': 'windows-1254',
  'windows-1255': 'windows-1255',
  'windows-1256': 'windows-1256',
  'windows-1257': 'windows-1257',
  cp874: 'windows-874',
  gb18030: 'gb18030',
  big5: 'big5',
  cp932: 'shift_jis',
  'euc-jp': 'euc-jp',
  cp949: 'euc-kr',
  'koi8-r': 'koi8-r',
  cp850: 'cp850',
  cp852: 'cp852',
  ibm866: 'ibm866',
};
/** From 0x80 on. Windows' command line and old databases write them. */
const dosCharacters = new Map([
  [
    'cp850',
    'ÇüéâäàåçêëèïîìÄÅÉæÆôöòûùÿÖÜø£Ø×ƒáíóúñÑªº¿®¬½¼¡«»░▒▓│┤ÁÂÀ©╣║╗╝¢¥┐└┴┬├─┼ãÃ╚╔╩╦╠═╬¤ðÐÊËÈıÍÎÏ┘┌█▄¦Ì▀ÓßÔÒõÕµþÞÚÛÙýÝ¯´\u00ad±‗¾¶§÷¸°¨·¹³²■\u00a0',
  ],
  [
    'cp852',
    'ÇüéâäůćçłëŐőîŹÄĆÉĹĺôöĽľŚśÖÜŤťŁ×čáíóúĄąŽžĘę¬źČş«»░▒▓│┤ÁÂĚŞ╣║╗╝Żż┐└┴┬├─┼Ăă╚╔╩╦╠═╬¤đĐĎËďŇÍÎě┘┌█▄ŢŮ▀ÓßÔŃńňŠšŔÚŕŰýÝţ´\u00ad˝˛ˇ˘§÷¸°¨˙űŘř■\u00a0',
  ],
]);
const MULTIBYTE = ['gb18030', 'big5', 'cp932', 'euc-jp', 'cp949'];

/** They decide where a short text leaves several encodings open. */
const COMMONEST_BONUS = 1.2;
/** Pairs of European letters, as in "DESCRIÇÃO", are East Asian characters too. */
const MULTIBYTE_BONUS = 0.5;
const SYSTEM_LANGUAGE_BONUS = 2;
/** How close to the best score another encoding has to come to be named as well. */
const CLOSE_SHARE = 0.6;
const MAX_OTHERS = 3;
const MAX_SAMPLE_BYTES = 64 * 1024;

/** `locale` is that of the system: its language decides what the bytes leave open. */
export async function decodeText(
  bytes: Uint8Array,
  locale = Intl.DateTimeFormat().resolvedOptions().locale,
): Promise<DecodedText> {
  const certain = findUtf16(bytes) ?? (isUtf8(bytes) ? 'utf-8' : undefined);
  if (certain) return decodeAs(certain, bytes);
  const sample = takeSample(bytes);
  if (isMostlyIntact(decodeAs('utf-8', sample).text)) return decodeAs('utf-8', bytes);
  // Only old formats of Mac programs end lines with a carriage return alone.
  if (bytes.includes(0x0d) && !bytes.includes(0x0a)) return decodeAs('macintosh', bytes);
  const [best = 'windows-1252', ...others] = await rankEncodings(sample, locale);
  return decodeAs(best, bytes, others);
}

/** Undefined if the encoding lacks a character, or takes more than one byte for some. */
export function encodeText(text: string, encoding: string): Uint8Array | undefined {
  const characters = decode(
    encoding,
    Uint8Array.from({ length: 256 }, (_, at) => at),
  );
  const bytes = Array.from(text, (character) => characters.indexOf(character));
  return characters.length === 256 && !bytes.includes(-1) ? Uint8Array.from(bytes) : undefined;
}

/** Whether the content is no text. */
export const isBinary = (bytes: Uint8Array): boolean =>
  !findUtf16(bytes) &&
  (bytes.subarray(0, 8000).includes(0) || Buffer.from(bytes.subarray(0, 5)).equals(pdfMark));

const pdfMark = Buffer.from('%PDF-');

/** `TextDecoder` for the encodings that `decodeText` names, which include two that it lacks. */
export function decode(encoding: string, bytes: Uint8Array): string {
  const characters = dosCharacters.get(encoding);
  if (!characters) return new TextDecoder(encoding).decode(bytes);
  const latin1 = Buffer.from(bytes).toString('latin1');
  return latin1.replace(/[\x80-\xff]/g, (one) => characters.charAt(one.charCodeAt(0) - 0x80));
}

const decodeAs = (encoding: string, bytes: Uint8Array, otherEncodings: string[] = []) => ({
  text: decode(encoding, bytes),
  encoding,
  otherEncodings,
});

function findUtf16([first, second]: Uint8Array): string | undefined {
  if (first === 0xff && second === 0xfe) return 'utf-16le';
  return first === 0xfe && second === 0xff ? 'utf-16be' : undefined;
}

/** Programs cut long fields without regard to characters. In other encodings, hardly any is valid. */
function isMostlyIntact(text: string): boolean {
  const broken = text.match(/\ufffd/g)?.length ?? 0;
  const special = text.match(/[\u0080-\u{10ffff}]/gu)?.length ?? 0;
  return special - broken >= 2 * broken;
}

/** The lines that depend on the encoding, and the start if it declares one. */
function takeSample(bytes: Uint8Array): Uint8Array {
  const buffer = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length);
  const head = buffer.subarray(0, 1000);
  const lines = /charset|encoding/i.test(head.toString('latin1')) ? [head] : [];
  let size = 0;
  for (let start = 0, end = 0; start < buffer.length && size < MAX_SAMPLE_BYTES; start = end) {
    end = buffer.indexOf('\n', start) + 1 || buffer.length;
    const line = buffer.subarray(start, Math.min(end, start + MAX_SAMPLE_BYTES));
    if (!line.some((byte) => byte >= 0x80)) continue;
    lines.push(line);
    size += line.length;
  }
  return Buffer.concat(lines);
}

async function rankEncodings(sample: Uint8Array, locale: string): Promise<string[]> {
  // It takes some 50 MB of memory, and most files are in UTF-8.
  const { detectAll } = await import('jschardet');
  const detect = (bytes: Uint8Array, names: string[]) =>
    detectAll(bytes, { detectEncodings: names, minimumThreshold: 0 });
  const found = detect(sample, Object.keys(encodings));
  for (const name of MULTIBYTE) {
    // A single character that was cut rules out its encoding.
    const { intact, share } = dropBrokenLines(sample, encodings[name] ?? name);
    if (share === 1 || share < 0.5) continue;
    const [one] = detect(intact, [name, 'windows-1252']).filter(
      ({ encoding }) => encoding?.toLowerCase() === name,
    );
    if (one) found.push({ ...one, confidence: one.confidence * share });
  }
  const language = locale.slice(0, 2);
  const scores = new Map<string, number>();
  for (const { encoding, confidence, language: ofText } of found) {
    const name = encoding?.toLowerCase() ?? '';
    let score = confidence;
    if (ofText === language) score *= SYSTEM_LANGUAGE_BONUS;
    if (name === 'windows-1252') score *= COMMONEST_BONUS;
    if (MULTIBYTE.includes(name)) score *= MULTIBYTE_BONUS;
    scores.set(encodings[name] ?? '', score);
  }
  const texts = new Map<string, { encoding: string; score: number }>();
  for (const encoding of Object.values(encodings)) {
    const text = decode(encoding, sample);
    // ISO 8859 has only control characters there, which no text contains.
    if (encoding.startsWith('iso-') && /[\x80-\x9f]/.test(text)) continue;
    // The detector barely minds them: it compares frequent pairs of letters.
    const score = (scores.get(encoding) ?? 0) * (1 - oddShareOf(text)) ** 2;
    // Related encodings often give the same text.
    const same = texts.get(text);
    if (score > (same?.score ?? 0))
      texts.set(text, { encoding: same?.encoding ?? encoding, score });
  }
  const best = Math.max(...[...texts.values()].map(({ score }) => score));
  return [...texts.values()]
    .filter(({ score }) => score >= best * CLOSE_SHARE)
    .sort((a, b) => b.score - a.score)
    .slice(0, 1 + MAX_OTHERS)
    .map(({ encoding }) => encoding);
}

/**
 * The share of words that hardly any language has: "Cafι" mixes alphabets, "Ł5" was "£5", "ˇMás"
 * and "żCuánto" were "¡Más" and "¿Cuánto", and "K”ln" has a sign between its letters.
 */
function oddShareOf(text: string): number {
  const words =
    text.match(/[\p{L}\p{M}\d]+/gu)?.filter((word) => /[\u0080-\uffff]/.test(word)) ?? [];
  const odd = words.filter(
    (word) =>
      /^[\u0080-\uffff]\d|[\u02b0-\u02ff]|^(?![a-zµ])\p{Ll}\p{Lu}/u.test(word) ||
      (/[a-z]/i.test(word) &&
        /[\p{Script=Greek}\p{Script=Cyrillic}\p{Script=Hebrew}\p{Script=Arabic}]/u.test(word)),
  );
  const broken = text.match(/\p{L}[^\p{L}\p{M}\p{Nd}\p{Pd}\p{ASCII}\s’·\xad](?=\p{L})/gu) ?? [];
  return Math.min(1, (odd.length + broken.length) / Math.max(1, words.length));
}

function dropBrokenLines(bytes: Uint8Array, encoding: string) {
  const decoder = new TextDecoder(encoding);
  const lines = Buffer.from(bytes).toString('latin1').split('\n');
  const special = lines.filter((line) => /[\x80-\xff]/.test(line));
  const intact = special.filter(
    (line) => !decoder.decode(Buffer.from(line, 'latin1')).includes('\ufffd'),
  );
  return {
    intact: Buffer.from(intact.join('\n'), 'latin1'),
    share: intact.length / special.length,
  };
}
