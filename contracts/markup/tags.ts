// Scans the tags of a page as text, without building a DOM. Pages come from models and packages, so
// every scan must run in linear time on any input.

export interface Tag {
  /** In lower case. */
  name: string;
  start: number;
  /** One past the ">". */
  end: number;
  /** Where the name ends and the attributes begin. */
  nameEnd: number;
  isClosing: boolean;
  isSelfClosed: boolean;
}

const voidElements = new Set(
  'area base br col embed hr img input link meta param source track wbr'.split(' '),
);

/** Void elements and self-closed tags have no content and no end tag. */
export function hasContent(tag: Tag): boolean {
  return !tag.isSelfClosed && !voidElements.has(tag.name);
}

/** The content of these elements is code, not markup. */
export function isRawText(name: string): boolean {
  return name === 'script' || name === 'style';
}

/** Where the end tag of a raw-text element begins, or -1. */
export function findRawTextEnd(text: string, name: string, from: number): number {
  for (let at = text.indexOf('</', from); at >= 0; at = text.indexOf('</', at + 2)) {
    let start = at + 2;
    while (isBlank(text.charCodeAt(start))) start++;
    let end = start + name.length;
    if (text.slice(start, end).toLowerCase() !== name) continue;
    while (isBlank(text.charCodeAt(end))) end++;
    if (text.charCodeAt(end) === greater) return at;
  }
  return -1;
}

interface TagReaderOptions {
  /** Skips the content of comments. */
  skipsComments?: boolean;
  /** Ends a tag at the first ">", even in a quoted value. */
  ignoresQuotes?: boolean;
}

/**
 * Iterates over the tags, reusing one record: copy it to keep it. Names cannot contain hyphens, so
 * custom elements are not recognised as tags.
 */
export class TagReader {
  /** Where the search for the next tag starts. Never decreases. */
  position = 0;
  /** Tags beyond this position are not read yet. */
  limit: number;
  readonly #text: string;
  readonly #options: TagReaderOptions;
  readonly #tag: Tag = {
    name: '',
    start: 0,
    end: 0,
    nameEnd: 0,
    isClosing: false,
    isSelfClosed: false,
  };
  #tagEnds: Int32Array | undefined;
  #lastEnd = -1;
  #commentEnd = 0;

  constructor(text: string, options: TagReaderOptions = {}) {
    this.#text = text;
    this.#options = options;
    this.limit = text.length;
  }

  next(): Tag | undefined {
    const text = this.#text;
    const limit = this.limit;
    for (let at = this.position; at < limit; at++) {
      if (text.charCodeAt(at) !== less) continue;
      if (text.charCodeAt(at + 1) === exclamation) {
        if (!text.startsWith('--', at + 2)) continue;
        if (this.#options.skipsComments) at = this.#findCommentEnd(at + 4) - 1;
        continue;
      }
      const isClosing = text.charCodeAt(at + 1) === slash;
      let nameStart = at + (isClosing ? 2 : 1);
      while (isBlank(text.charCodeAt(nameStart))) nameStart++;
      if (!isLetter(text.charCodeAt(nameStart))) continue;
      let nameEnd = nameStart + 1;
      while (isLetterOrDigit(text.charCodeAt(nameEnd))) nameEnd++;
      const close = this.#findEnd(nameEnd);
      if (close >= 0) {
        this.position = close + 1;
        return this.#fill(at, nameStart, nameEnd, close, isClosing);
      }
      if (at > this.#lastEnd && this.#tagEnds) return undefined;
      at = nameStart;
    }
    return undefined;
  }

  /** After the start tag of a raw-text element: the next tag is its end tag, if it has one. */
  skipRawText(name: string): void {
    const end = findRawTextEnd(this.#text, name, this.position);
    this.position = end < 0 ? this.#text.length : end;
  }

  #findCommentEnd(from: number): number {
    if (this.#commentEnd < from + 3) {
      const end = this.#text.indexOf('-->', from);
      this.#commentEnd = end < 0 ? this.#text.length : end + 3;
    }
    return this.#commentEnd;
  }

  #fill(start: number, nameStart: number, nameEnd: number, close: number, isClosing: boolean): Tag {
    const tag = this.#tag;
    let last = close - 1;
    while (isBlank(this.#text.charCodeAt(last))) last--;
    tag.name = readName(this.#text, nameStart, nameEnd);
    tag.start = start;
    tag.end = close + 1;
    tag.nameEnd = nameEnd;
    tag.isClosing = isClosing;
    tag.isSelfClosed = last >= nameEnd && this.#text.charCodeAt(last) === slash;
    return tag;
  }

  /** The ">" of the tag whose name ends here, or -1. */
  #findEnd(nameEnd: number): number {
    const text = this.#text;
    const next = text.charCodeAt(nameEnd);
    let end = -1;
    if (next === greater) {
      end = nameEnd;
    } else if (isBlank(next)) {
      end = this.#tagEnds ? (this.#tagEnds[nameEnd] ?? 0) - 1 : this.#lookAhead(nameEnd);
    } else if (next === slash) {
      end = nameEnd + 1;
      while (isBlank(text.charCodeAt(end))) end++;
      if (text.charCodeAt(end) !== greater) return -1;
    }
    return end < this.limit ? end : -1;
  }

  // Scans ahead for the tag's end. After the first miss, a precomputed table is used instead:
  // looking ahead from every "<" would take quadratic time on unclosed tags.
  #lookAhead(from: number): number {
    const text = this.#text;
    const { ignoresQuotes } = this.#options;
    for (let at = from; at < this.limit; at++) {
      const code = text.charCodeAt(at);
      if (code === greater) return at;
      if (!ignoresQuotes && (code === doubleQuote || code === singleQuote)) {
        at = text.indexOf(code === doubleQuote ? '"' : "'", at + 1);
        if (at < 0) break;
      }
    }
    this.#lastEnd = text.lastIndexOf('>');
    this.#tagEnds = this.#lastEnd < from ? noEnds : findTagEnds(text, ignoresQuotes);
    return (this.#tagEnds[from] ?? 0) - 1;
  }
}

const noEnds = new Int32Array();

/**
 * Returns the name in lower case. Common names are looked up, since slicing them out is the main
 * cost.
 */
function readName(text: string, start: number, end: number): string {
  return commonNames.get(nameKey(text, start, end)) ?? text.slice(start, end).toLowerCase();
}

/** A key that is unique for names of up to eight letters and digits. */
function nameKey(text: string, start: number, end: number): number {
  if (end - start > 8) return 0;
  let key = 0;
  for (let at = start; at < end; at++) key = key * 76 + (text.charCodeAt(at) | 0x20) - 0x2f;
  return key;
}

const commonNames = new Map(
  (
    'a article aside b body br button canvas code dd div dl dt em fieldset figure footer form g ' +
    'h1 h2 h3 h4 head header hr html i img input label li link main meta nav ol option p path pre ' +
    'rect script section select small span strong style svg table tbody td textarea th thead ' +
    'title tr u ul video'
  )
    .split(' ')
    .map((name) => [nameKey(name, 0, name.length), name]),
);

// For each position: one past the next ">" outside a quoted value, or 0. Looking ahead from every
// "<" instead would take quadratic time on unclosed tags.
function findTagEnds(text: string, ignoresQuotes = false): Int32Array {
  const ends = new Int32Array(text.length + 1);
  let end = 0;
  let afterDouble = 0;
  let afterSingle = 0;
  for (let at = text.length - 1; at >= 0; at--) {
    const code = text.charCodeAt(at);
    if (code === greater) {
      end = at + 1;
    } else if (code === doubleQuote && !ignoresQuotes) {
      end = afterDouble && (ends[afterDouble] ?? 0);
      afterDouble = at + 1;
    } else if (code === singleQuote && !ignoresQuotes) {
      end = afterSingle && (ends[afterSingle] ?? 0);
      afterSingle = at + 1;
    }
    ends[at] = end;
  }
  return ends;
}

const exclamation = 0x21;
const slash = 0x2f;
const less = 0x3c;
const greater = 0x3e;
const doubleQuote = 0x22;
const singleQuote = 0x27;
const equals = 0x3d;

function isBlank(code: number): boolean {
  return code === 0x20 || (code >= 0x09 && code <= 0x0d);
}

function isLetter(code: number): boolean {
  return (code >= 0x61 && code <= 0x7a) || (code >= 0x41 && code <= 0x5a);
}

function isLetterOrDigit(code: number): boolean {
  return isLetter(code) || (code >= 0x30 && code <= 0x39);
}

/** The value of a tag's attribute, empty if it has none. The first duplicate wins. */
export function readAttribute(text: string, tag: Tag, wanted: string): string | undefined {
  const end = tag.end - 1;
  let at = tag.nameEnd;
  while (at < end) {
    const code = text.charCodeAt(at);
    if (isBlank(code) || code === slash) {
      at++;
      continue;
    }
    const nameStart = at++;
    while (at < end && !endsName(text.charCodeAt(at))) at++;
    const nameEnd = at;
    while (isBlank(text.charCodeAt(at))) at++;
    let valueStart = at;
    let valueEnd = at;
    if (text.charCodeAt(at) === equals) {
      at++;
      while (isBlank(text.charCodeAt(at))) at++;
      const quote = text.charCodeAt(at);
      if (quote === doubleQuote || quote === singleQuote) {
        valueStart = at + 1;
        while (at < end && text.charCodeAt(++at) !== quote);
        valueEnd = at++;
      } else {
        valueStart = at;
        while (at < end && !isBlank(text.charCodeAt(at))) at++;
        valueEnd = at;
      }
    }
    const isWanted =
      nameEnd - nameStart === wanted.length &&
      text.slice(nameStart, nameEnd).toLowerCase() === wanted;
    if (isWanted) return text.slice(valueStart, valueEnd);
  }
  return undefined;
}

function endsName(code: number): boolean {
  return isBlank(code) || code === slash || code === equals;
}
