// Keeps secrets and home folders out of what the authoring chat shows.

const secret =
  /(api[_-]?key|token|secret|authorization|bearer)\s*[:=]\s*["']?(?:bearer\s+)?[^"'\s,]+/gi;
const homePath = /\/Users\/[^/\s"']+\/[^\s"']*/g;

export function redactForDisplay(value: unknown): string {
  return String(value ?? '')
    .replace(secret, '$1=[redacted]')
    .replace(homePath, sanitizePath);
}

/** An absolute path shows only its file name, a relative one its last three segments. */
export function sanitizePath(value: unknown): string {
  const path = String(value ?? '')
    .trim()
    .replaceAll('\\', '/');
  const segments = path.split('/').filter(Boolean);
  if (path.includes('/Users/') || path.startsWith('/')) return segments.at(-1) ?? 'file';
  return segments.slice(-3).join('/');
}
