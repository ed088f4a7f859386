/** A list of edits to an app's page, each targeting one element; applied atomically. */
export interface KivoEditPatch {
  /** `computeRevision` of the page that the patch was written against. */
  base_revision: string;
  operations: EditOperation[];
  ai_summary?: string;
  ai_assumptions?: string[];
}

export interface EditOperation {
  action: 'replace' | 'append' | 'prepend' | 'delete';
  /** A simple selector; the first matching element is the target. */
  target: string;
  /** Needed for every action but "delete". */
  content?: string;
  /** For "replace": the whole element instead of its content. */
  outer?: boolean;
}

/** A content hash that identifies one version of a page. */
export function computeRevision(html: string): string {
  let high = 0xdeadbeef;
  let low = 0x41c6ce57;
  for (let at = 0; at < html.length; at++) {
    const code = html.charCodeAt(at);
    high = Math.imul(high ^ code, 2654435761);
    low = Math.imul(low ^ code, 1597334677);
  }
  const mixedHigh =
    Math.imul(high ^ (high >>> 16), 2246822507) ^ Math.imul(low ^ (low >>> 13), 3266489909);
  const mixedLow =
    Math.imul(low ^ (low >>> 16), 2246822507) ^ Math.imul(high ^ (high >>> 13), 3266489909);
  return [html.length, mixedHigh >>> 0, mixedLow >>> 0].map((part) => part.toString(36)).join('-');
}
