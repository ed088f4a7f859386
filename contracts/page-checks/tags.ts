// Reads the tags of a page as text, without building a document. Pages come from models and
// packages, so every walk takes time in step with the length of the text, whatever stands in it.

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
/** Up to the first letter of a name, or the opening of a comment. */
const tagOpening = /<(?:!--|\/?\s*[a-z])/gi;
const rawTextEnds: Readonly<Record<string, RegExp>> = {
  script: /<\/\s*script\s*>/gi,
  style: /<\/\s*style\s*>/gi,
};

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
  const pattern = rawTextEnds[name];
  if (!pattern) return -1;
  pattern.lastIndex = from;
  return pattern.exec(text)?.index ?? -1;
}

export interface TagReaderOptions {
  /** Passes over whatever stands in a comment. */
  skipsComments?: boolean;
  /** Ends a tag at the first ">", even in a quoted value. */
  ignoresQuotes?: boolean;
}

/** Gives the tags one after the other. A name holds no hyphen, so custom elements are no tags. */
export class TagReader {
  /** Where the next tag is looked for. It only ever moves on. */
  position = 0;
  /** Tags beyond are left for later. */
  limit: number;
  readonly #text: string;
  readonly #options: TagReaderOptions;
  #tagEnds: Int32Array | undefined;
  #commentEnd = 0;

  constructor(text: string, options: TagReaderOptions = {}) {
    this.#text = text;
    this.#options = options;
    this.limit = text.length;
  }

  next(): Tag | undefined {
    for (;;) {
      tagOpening.lastIndex = this.position;
      if (!tagOpening.test(this.#text)) return undefined;
      const opened = tagOpening.lastIndex;
      const start = this.#text.lastIndexOf('<', opened - 1);
      if (start >= this.limit) return undefined;
      if (this.#text[opened - 1] === '-') {
        this.position = this.#options.skipsComments ? this.#findCommentEnd(opened) : opened;
        continue;
      }
      const tag = this.#readTag(start, opened - 1);
      if (tag) {
        this.position = tag.end;
        return tag;
      }
      this.position = opened;
    }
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

  #readTag(start: number, nameStart: number): Tag | undefined {
    const text = this.#text;
    let nameEnd = nameStart + 1;
    while (isLetterOrDigit(text.charCodeAt(nameEnd))) nameEnd++;
    const close = this.#findEnd(nameEnd);
    if (close < 0 || close >= this.limit) return undefined;
    let last = close - 1;
    while (isBlank(text.charCodeAt(last))) last--;
    return {
      name: text.slice(nameStart, nameEnd).toLowerCase(),
      start,
      end: close + 1,
      nameEnd,
      isClosing: text.charCodeAt(start + 1) === slash,
      isSelfClosed: text.charCodeAt(last) === slash && last >= nameEnd,
    };
  }

  /** The ">" of the tag whose name ends here, or -1. */
  #findEnd(nameEnd: number): number {
    const next = this.#text.charCodeAt(nameEnd);
    if (next === greater) return nameEnd;
    if (isBlank(next)) {
      this.#tagEnds ??= findTagEnds(this.#text, this.#options.ignoresQuotes);
      return (this.#tagEnds[nameEnd] ?? 0) - 1;
    }
    if (next !== slash) return -1;
    let at = nameEnd + 1;
    while (isBlank(this.#text.charCodeAt(at))) at++;
    return this.#text.charCodeAt(at) === greater ? at : -1;
  }
}

// For each position: one past the first ">" from there on that stands in no quoted value, or 0.
// Looking ahead from every "<" instead would read a text of unclosed tags again and again.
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

const slash = 0x2f;
const greater = 0x3e;
const doubleQuote = 0x22;
const singleQuote = 0x27;
const equals = 0x3d;

function isBlank(code: number): boolean {
  return code === 0x20 || (code >= 0x09 && code <= 0x0d);
}

function isLetterOrDigit(code: number): boolean {
  return (
    (code >= 0x61 && code <= 0x7a) ||
    (code >= 0x41 && code <= 0x5a) ||
    (code >= 0x30 && code <= 0x39)
  );
}

/** The value of a tag's attribute, empty for one without a value; the first of a name counts. */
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
