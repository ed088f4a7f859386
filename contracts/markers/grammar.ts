// A marker is an HTML comment in message text that carries one JSON payload:
// <!--NAME:{"key":"value"}-->

/** The trimmed payload of the first marker of this name. One that itself holds "-->" ends there. */
export function findMarkerJson(text: string, name: string): string | undefined {
  const head = `<!--${name}:`;
  const start = text.indexOf(head);
  if (start < 0) return undefined;
  const close = text.indexOf('-->', start + head.length);
  if (close < 0) return undefined;
  return text.slice(start + head.length, close).trim();
}

/**
 * The unvalidated payload of the first marker of this name, for callers that need keys which the
 * parsed records omit, such as `files` and `editPatch` of an app-ready marker.
 */
export function readMarkerPayload(text: string, name: string): unknown {
  const json = findMarkerJson(text, name);
  return json === undefined ? undefined : parseJson(json);
}

/** Undefined for invalid JSON, or for JSON so complex that parsing it would freeze the window. */
export function parseJson(json: string): unknown {
  if (json.length > alwaysShort && countContainers(json) > maxContainers) return undefined;
  try {
    return JSON.parse(json);
  } catch {
    return undefined;
  }
}

const alwaysShort = 500_000;
/** Arrays and objects dominate parsing time; no real package or patch has this many. */
const maxContainers = 250_000;

function countContainers(json: string): number {
  let count = 0;
  let isInText = false;
  for (let at = 0; at < json.length; at++) {
    const code = json.charCodeAt(at);
    if (code === 0x22) isInText = !isInText;
    else if (code === 0x5c) at++;
    else if (!isInText && (code === 0x5b || code === 0x7b)) count++;
  }
  return count;
}

/** Picks those of the named fields of `record` whose values are strings. */
export function pickTexts<K extends string>(
  record: Record<string, unknown>,
  ...keys: K[]
): Partial<Record<K, string>> {
  const picked: Partial<Record<K, string>> = {};
  for (const key of keys) {
    const value = record[key];
    if (typeof value === 'string') picked[key] = value;
  }
  return picked;
}

/** JSON that cannot close the enclosing HTML comment. */
export const commentSafeJson = (payload: unknown) =>
  JSON.stringify(payload).replaceAll('--', '\\u002d\\u002d');
