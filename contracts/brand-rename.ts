// Rewrites the names of earlier releases to the current ones. The main process and the shell both
// derive app ids with it, so they must get the same result.

/** Data, host names and words that merely contain a former brand. Applied in this order. */
const protectedPatterns: readonly RegExp[] = [
  // In JSON and scripts a "/" may be escaped.
  /data:[\w.+-]+\\?\/[\w.+-]+(?:;[\w.+=-]+)*,(?:[^\s"'`<>()\\]+|\\\/)*/g,
  // Base64 without an address: a long run with letters of both cases and several digits, unlike paths.
  /(?<![\w+/])(?=[\w+/]*?[a-z])(?=[\w+/]*?[A-Z])(?=(?:[A-Za-z+/]*\d){3})[A-Za-z\d+/]{64}[A-Za-z\d+/]*/g,
  /github\.com\/[\w.-]+\/[\w.-]+/g,
  /quarnstrell\.ai\.evil\.com/g,
  /quarnstrell\.(?:ai|com|net|org|io|dev|co|cn|xyz)\b(?!\.[A-Za-z_])/g,
  /quarncard\.[a-z]+/g,
  /quarnvelk\.[a-z]+/g,
  // The look-behind keeps a long run of word characters from being rescanned at every position.
  /(?<![\w.-])[\w.-]+\.(?:aliyuncs|amazonaws|myqcloud)\.com/g,
  // Family names such as "Havelka".
  /(?<=\p{Ll})(?<!quarn)velk/gu,
  // Danish and Norwegian "welcome" and "well-known", Czech and Slovak "big".
  /\b(?:velkom(?:men|ne|st)|velkjent|velkendt|velkoob|velkolep|velkom[eě]st)/gi,
  /\bvelk(?:[áéýíůě]|\\[xu]|(?:a|e|y|o|ou|em|eho|emu|ych|ym|ymi|ost)(?![a-z]))/gi,
];

/** Applied in this order: a compound name goes before its parts. */
const renames: readonly (readonly [pattern: string | RegExp, replacement: string])[] = [
  ['QUARNVELK', 'KIVOSTRELL'],
  ['QuarnVelk', 'KivoStrell'],
  ['Quarnvelk', 'Kivostrell'],
  ['quarnvelk', 'kivostrell'],
  ['Velk', 'Kivo'],
  ['VELK', 'KIVO'],
  ['velk', 'kivo'],
  [/Plim(?=-?[Bb]ridge)/g, 'Kivo'],
  [/PLIM(?=[-_]?BRIDGE)/g, 'KIVO'],
  [/plim(?=-?[Bb]ridge)/g, 'kivo'],
  [/Quarn(?=[A-Za-z0-9-])/g, 'Kivo'],
  [/QUARN(?=[A-Z0-9_-])/g, 'KIVO'],
  [/quarn(?=[A-Za-z0-9-])/g, 'kivo'],
  [/\.quarn\b/g, '.kivo'],
  [/\bqv-(?=[a-z0-9])/g, 'kivo-'],
  [/\bQV_(?=[A-Z0-9])/g, 'KIVO_'],
  ['让 Quarn 帮你', '让 KivoStrell 帮你'],
  [/Chat with Quarn\b/g, 'Chat with KivoStrell'],
  [/Let Quarn build\b/g, 'Let KivoStrell build'],
  ['夸恩', 'Kivo'],
  [/Quarn(?= (?:Market|控制台|Console|应用))/g, 'Kivo'],
  [/\bQuarn(?= apps?\b)/g, 'Kivo'],
  ['Quarn(?:Agent|Strell)', 'Kivo(?:Agent|Strell)'],
  [/Quarn(?= (?:Engine|Agent|HTML Validator|IO IPC|IPC))/g, 'Kivo'],
  ['>Quarn</text>', '>Kivo</text>'],
  [/^([^\S\r\n]*)Quarn(?=[^\S\r\n]*$)/gm, '$1Kivo'],
  ["promptText: 'Quarn'", "promptText: 'Kivo'"],
];

const anyFormerBrand = /quarn|velk|plim|qv[-_]|夸恩/i;

/** For running text and for file names. Text that contains a NUL is binary and stays unchanged. */
export function brandRename(text: string): string {
  if (!anyFormerBrand.test(text) || text.includes('\0')) return text;
  const masked: string[] = [];
  let result = text;
  for (const pattern of protectedPatterns) {
    result = result.replace(pattern, (match) => `\0${masked.push(match) - 1}\0`);
  }
  for (const [pattern, replacement] of renames) result = result.replaceAll(pattern, replacement);
  return result.replace(/\0(\d+)\0/g, (_, index) => masked[Number(index)] ?? '');
}
