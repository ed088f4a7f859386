// Redaction rules for data that must never leave the machine in a log or a report. The main process
// and the shell page share this table.

/** One rule: `text.replace(re, label)` puts the marker in place of every match. */
interface RedactPattern {
  re: { [Symbol.replace](text: string, label: string): string };
  label: string;
}

type Range = [start: number, end: number];

/** In order: a later rule sees the markers of the earlier ones. */
export const REDACT_PATTERNS: readonly RedactPattern[] = [
  { re: search('@', findUrlWithCredentials), label: '[URL_CRED]' },
  { re: search('@', findEmail), label: '[EMAIL]' },
  { re: /\b\d{3}[-.]?\d{3,4}[-.]?\d{4}\b/g, label: '[PHONE]' },
  { re: /\b\d{1,3}(?:\.\d{1,3}){3}\b/g, label: '[IP]' },
  { re: /\b\d{4}(?:[-\s]?\d{4}){3}\b/g, label: '[CARD]' },
  { re: /\/Users\/[^\s/]+(?=[\s/"')]|$)/gm, label: '/Users/[USER]' },
  { re: /\/home\/[^\s/]+(?=[\s/"')]|$)/gm, label: '/home/[USER]' },
  // Also with escaped backslashes, and as the slashes of a file URL. The name may hold spaces.
  {
    re: /C:[\\/]+Users[\\/]+(?:[^\\/:*?"<>|\r\n]+[\\/]+|[^\\/:*?"<>|\s]+(?=[\s"')]|$))/gim,
    label: 'C:\\Users\\[USER]\\',
  },
  { re: search('eyJ', findJsonWebToken), label: '[JWT]' },
  { re: search('-----BEGIN', findPemBlock), label: '[PEM_KEY]' },
  { re: /\bsk-ant-[\w-]{20,}\b/g, label: '[API_KEY]' },
  { re: /\bsk-[\w-]{32,}\b/g, label: '[API_KEY]' },
  { re: /\bkey_[\w-]{20,}\b/g, label: '[API_KEY]' },
  // Of Google's services.
  { re: /\bAIza[\w-]{30,}/g, label: '[API_KEY]' },
  { re: /\bBearer\s+[\w.~+/=-]{20,}/g, label: '[BEARER]' },
];

/**
 * Finds at least what any rule finds, also behind and between the escapes of JSON. Most lines have
 * nothing of it, and one look costs far less than every rule.
 */
const MAY_BE_PRIVATE = new RegExp(
  [
    /@|[Uu][Ss][Ee][Rr][Ss]|\/home\/|eyJ|-----BEGIN|Bearer|\\u|(?:sk-|key_|AIza)[\w-]{20}/,
    /(?:\b|\\[bfnrt])(?:\d{3}[-.]?\d{3,4}[-.]?\d{4}|\d{1,3}(?:\.\d{1,3}){3})\b/,
    /\d{4}(?:(?:[-\s]|\\[bfnrt])?\d{4}){3}/,
  ]
    .map(({ source }) => source)
    .join('|'),
);

export function sanitizeLogContent(content: string): string {
  return REDACT_PATTERNS.reduce((text, { re, label }) => text.replace(re, label), content);
}

/** Line by line, so that no match spans two lines. JSON lines stay JSON. */
export function sanitizeLogLines(content: string): string {
  return content.split('\n').map(sanitizeLine).join('\n');
}

/** The rules see the texts of a JSON line as they were before JSON escaped them. */
function sanitizeLine(line: string): string {
  if (!MAY_BE_PRIVATE.test(line)) return line;
  // Many lines begin with a time or a tag in brackets, and a failing parse is slow.
  if (/^\s*(?:\{.*\}|\[.*\])\s*$/.test(line)) {
    try {
      const record: unknown = JSON.parse(line);
      const clean = sanitizeValue(record);
      return clean === record ? line : JSON.stringify(clean);
    } catch {
      // Not JSON after all, such as a line that was cut.
    }
  }
  return sanitizeText(line);
}

/** Returns the value itself if there is nothing to redact. */
function sanitizeValue(value: unknown): unknown {
  if (typeof value === 'string') return sanitizeText(value);
  if (Array.isArray(value)) {
    const clean = value.map(sanitizeValue);
    return clean.every((one, index) => one === value[index]) ? value : clean;
  }
  if (typeof value === 'number') {
    const clean = sanitizeText(String(value));
    return clean === String(value) ? value : clean;
  }
  if (typeof value !== 'object' || value === null) return value;
  const entries = Object.entries(value);
  const clean = entries.map(([key, one]) => [sanitizeText(key), sanitizeValue(one)] as const);
  const isClean = entries.every(([key, one], at) => key === clean[at]?.[0] && one === clean[at][1]);
  return isClean ? value : Object.fromEntries(clean);
}

/**
 * A text may quote another one with its line breaks escaped. The letter of such an escape would pass
 * for the first of the word behind it, so the parts in between are sanitized on their own too.
 */
function sanitizeText(text: string): string {
  if (!MAY_BE_PRIVATE.test(text)) return text;
  const clean = sanitizeLogContent(text);
  if (!/\\[nrt]/.test(clean)) return clean;
  const parts = clean.split(/(\\[nrt])/);
  return parts.map((part, index) => (index % 2 ? part : sanitizeLogContent(part))).join('');
}

/** For a whole log, where a PEM block may span many lines. */
export function sanitizeLogFile(content: string): string {
  return sanitizeLogLines(content.replace(search('-----BEGIN', findPemBlock), '[PEM_KEY]'));
}

// The four searches below replace regular expressions that take quadratic time on long input: one
// line of a few megabytes would block the process for minutes. Each runs in linear time.

/** Every match contains `part`. */
function search(
  part: string,
  find: (text: string, from: number) => Range | undefined,
): RedactPattern['re'] {
  return {
    [Symbol.replace](text, label) {
      if (!text.includes(part)) return text;
      let result = '';
      let done = 0;
      for (let range = find(text, 0); range; range = find(text, done)) {
        result += text.slice(done, range[0]) + label;
        done = range[1];
      }
      return result + text.slice(done);
    },
  };
}

/** `\b[A-Za-z]+:\/\/[^\s@]+:[^\s@]+@\S+` */
function findUrlWithCredentials(text: string, from: number): Range | undefined {
  const beforeAt = /(?<![^\s@])[^\s@]+@(?=\S)/g;
  beforeAt.lastIndex = from;
  for (let match = beforeAt.exec(text); match; match = beforeAt.exec(text)) {
    const part = match[0];
    const scheme = /\b[A-Za-z]+:\/\//.exec(part);
    if (!scheme) continue;
    const user = scheme.index + scheme[0].length;
    const lastColonBeforePassword = part.lastIndexOf(':', part.length - 3);
    if (lastColonBeforePassword <= user) continue;
    const space = /\s/g;
    space.lastIndex = beforeAt.lastIndex;
    return [match.index + scheme.index, space.exec(text)?.index ?? text.length];
  }
  return undefined;
}

/** `\b[\w.-]+@[\w.-]+\.\w{2,}\b` */
function findEmail(text: string, from: number): Range | undefined {
  const fromAt = /@[\w.-]+\.\w{2,}/y;
  for (let at = text.indexOf('@', from); at >= 0; at = text.indexOf('@', at + 1)) {
    let start = at;
    while (start > from && isAddressCharacter(text, start - 1)) start--;
    while (start < at && isWordCharacter(text, start - 1) === isWordCharacter(text, start)) start++;
    fromAt.lastIndex = at;
    if (start < at && fromAt.test(text)) return [start, fromAt.lastIndex];
  }
  return undefined;
}

/** `\beyJ[\w-]{20,}\.[\w-]+\.[\w-]+\b` */
function findJsonWebToken(text: string, from: number): Range | undefined {
  const begin = /\beyJ/g;
  const token = /eyJ[\w-]{20,}\.[\w-]+\.[\w-]+\b/y;
  const run = /[\w-]+/y;
  begin.lastIndex = from;
  for (let match = begin.exec(text); match; match = begin.exec(text)) {
    token.lastIndex = match.index;
    if (token.test(text)) return [match.index, token.lastIndex];
    // If the first candidate in a run of such characters fails, the later ones fail too.
    run.lastIndex = match.index;
    run.test(text);
    begin.lastIndex = run.lastIndex;
  }
  return undefined;
}

/** `-----BEGIN [A-Z ]+-----[\s\S]*?-----END [A-Z ]+-----` */
function findPemBlock(text: string, from: number): Range | undefined {
  const begin = /-----BEGIN [A-Z ]+-----/g;
  const end = /-----END [A-Z ]+-----/g;
  begin.lastIndex = from;
  const match = begin.exec(text);
  if (!match) return undefined;
  end.lastIndex = begin.lastIndex;
  return end.test(text) ? [match.index, end.lastIndex] : undefined;
}

function isAddressCharacter(text: string, index: number): boolean {
  const code = text.charCodeAt(index);
  return code === 0x2d || code === 0x2e || isWordCharacter(text, index);
}

function isWordCharacter(text: string, index: number): boolean {
  const code = text.charCodeAt(index);
  return (
    (code >= 0x61 && code <= 0x7a) ||
    (code >= 0x41 && code <= 0x5a) ||
    (code >= 0x30 && code <= 0x39) ||
    code === 0x5f
  );
}
