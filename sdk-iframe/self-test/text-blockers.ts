// Texts in an app's logs and on its page that report an error, or work that is still under way.
import { isRecord } from '../../contracts/records.ts';
import { withoutTestRefusals } from '../../contracts/review/trial-errors.ts';
import { CHINESE_FAILURES } from './failure-markers.ts';

const BLOCKER_PATTERNS = [
  CHINESE_FAILURES,
  /\b(?:error|failed|failure|exception)\b/i,
  /permission denied|path traversal blocked|capability required|outputContract/i,
  // A gift registry is no message.
  /tool-fetcher|[-_]registry|registry[-_]|host-binaries/i,
  /(?:bridge|invoke) .{0,200}failed/is,
];
const PENDING_STATUS_PATTERNS = [
  /正在(?:下载|裁剪|处理|转换|生成|加载|分析|运行|执行)/,
  /(?:下载|裁剪|处理|转换|生成|加载)中/,
  /\b(?:loading|processing|downloading|converting|generating)\b/i,
  // Without the dots it is more often a sport, or a running total.
  /\brunning\s*(?:…|\.\.)/i,
];
const SOURCE_PATTERNS = [
  /^[^\S\n]*(?:function\s*\(|(?:const|let|var|class)\s|(?:if|for|while)\s*\(|return\b)/m,
  /window\.|document\.|addEventListener|querySelector|<script|<\/script>/i,
];
const MAX_TEXT_LENGTH = 500;
/** These name an element, such as a hidden `class="error-banner"`. Nobody sees them. */
const elementNameKeys = /^(?:id|class|classList|selector|name|tag)$/;
const sourceKeys = /^(?:html|outerHTML|innerHTML|script|source|code|content)$/i;

interface FoundText {
  text: string;
  /** Member names from the top. */
  path: string[];
  isMember: boolean;
}

/** What lies below the member `dom` is taken as markup. */
export function collectMatchingStrings(value: unknown): string[] {
  const texts = [...walkTexts(value)]
    .filter((found) => found.path[0] !== 'dom' || !isMarkupName(found))
    .flatMap((found) => {
      const text = withoutTestRefusals(found.text);
      if (!matchesAny(BLOCKER_PATTERNS, withKey({ ...found, text }))) return [];
      return withKey({ ...found, text: quote(found.text, text, BLOCKER_PATTERNS) });
    });
  return [...new Set(texts)].slice(0, 24).map(cut);
}

export function collectPendingStatusStrings(value: unknown): string[] {
  const texts = [...walkTexts(value)]
    .filter((found) => !namesElement(found) && !isSource(found))
    .filter(({ text }) => matchesAny(PENDING_STATUS_PATTERNS, text))
    .map(({ text }) => quote(text, text, PENDING_STATUS_PATTERNS));
  return [...new Set(texts)].slice(0, 12).map((text) => `pending-status: ${cut(text)}`);
}

function* walkTexts(value: unknown, path: string[] = [], isMember = false): Generator<FoundText> {
  if (typeof value === 'string') {
    if (value.trim()) yield { text: value.trim(), path, isMember };
  } else if (Array.isArray(value)) {
    for (const item of value) yield* walkTexts(item, path);
  } else if (isRecord(value)) {
    for (const [key, member] of Object.entries(value)) {
      if (!isLongEncodedBlobKey(key, member)) yield* walkTexts(member, [...path, key], true);
    }
  }
}

function isLongEncodedBlobKey(key: string, value: unknown): boolean {
  const isLong = typeof value === 'string' && value.length > 256;
  return isLong && /base64|data_?url|screenshot|image|png|jpe?g|bytes/i.test(key);
}

function isSource({ text, path, isMember }: FoundText): boolean {
  if (isMember && sourceKeys.test(path.at(-1) ?? '')) return true;
  return text.length >= 160 && matchesAny(SOURCE_PATTERNS, text);
}

const withKey = ({ text, path, isMember }: FoundText) =>
  isMember ? `${path.at(-1)}: ${text}` : text;
const namesElement = ({ path }: FoundText) => elementNameKeys.test(path.at(-1) ?? '');
const isMarkupName = (found: FoundText) =>
  namesElement(found) || (!found.isMember && /^[a-z][\w-]+$/i.test(found.text));
const matchesAny = (patterns: RegExp[], text: string) => patterns.some((one) => one.test(text));
const cut = (text: string) => text.slice(0, MAX_TEXT_LENGTH);

/** Of a text too long to quote, the part of `rest` that matched: it may be far down the page. */
function quote(text: string, rest: string, patterns: RegExp[]): string {
  if (text.length <= MAX_TEXT_LENGTH) return text;
  const found = patterns.map((one) => rest.search(one)).filter((at) => at >= 0);
  const at = found.length > 0 ? Math.min(...found) : 0;
  return rest.slice(Math.max(rest.lastIndexOf('\n', at) + 1, at - 100)).trim();
}
