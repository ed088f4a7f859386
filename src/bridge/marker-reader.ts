// Finds the markers in an answer while it streams in.
import { CodeTracker } from '../../contracts/markers/code-tracker.ts';

export interface FoundMarker {
  name: 'KIVO_APP_READY' | 'KIVO_STEP' | 'KIVO_PAUSE' | 'KIVO_PROBE' | 'KIVO_PLATFORM_REPORT';
  payload: string;
  /** It is in a code block or a quotation, such as the source of a web page. */
  isQuoted: boolean;
}

const opening = /<!--(KIVO_APP_READY|KIVO_STEP|KIVO_PAUSE|KIVO_(?:PROBE|PLATFORM_REPORT)(?=:)):?/g;
const maxOpeningLength = '<!--KIVO_PLATFORM_REPORT:'.length;
const maxUnread = 1000;

export class MarkerReader {
  readonly #markdown = new CodeTracker();
  /** The end of the text, which may hold the beginning of a marker. */
  #unread = '';

  /** Returns the markers that the text completes. */
  take(text: string): FoundMarker[] {
    const available = this.#unread + text;
    const markers: FoundMarker[] = [];
    let position = 0;
    let limit = available.length;
    for (const match of available.matchAll(opening)) {
      if (match.index < position) continue;
      const payloadStart = match.index + match[0].length;
      const end = available.indexOf('-->', payloadStart);
      if (end < 0) {
        limit = match.index;
        break;
      }
      this.#markdown.take(available.slice(position, match.index));
      const name = match[1] as FoundMarker['name'];
      const payload = available.slice(payloadStart, end);
      markers.push({ name, payload, isQuoted: this.#markdown.isInCode });
      position = end + 3;
    }
    const end = Math.max(position, findReadableEnd(available.slice(0, limit)));
    this.#markdown.take(available.slice(position, end));
    this.#unread = available.slice(end);
    return markers;
  }
}

/** Up to the last line. A long one is cut, but neither near its start nor in a run of backticks. */
function findReadableEnd(text: string): number {
  const lineStart = text.lastIndexOf('\n') + 1;
  if (text.length - lineStart < maxUnread) return lineStart;
  let end = text.length - maxOpeningLength;
  while (text[end] === '`') end--;
  return end;
}
