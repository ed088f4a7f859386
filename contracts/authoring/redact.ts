// Masking and shortening of texts that are shown to the user. Nothing here changes stored data.
import { foldWhitespace } from './request-text.ts';

// The quotes may be escaped: JSON often arrives inside another JSON string.
const secretPattern =
  /(api[_-]?key|token|secret|authorization|bearer)(?:\\?["'])?\s*[:=]\s*(?:\\?["'])?(?:bearer\s+)?[^"'\s,]+/gi;
/** Of macOS, Linux and Windows. An app may have a folder "home" of its own. */
const homePathPattern =
  /(?:\/Users|(?<![\w.-])\/home|[A-Za-z]:[\\/]+[Uu]sers)[\\/]+[^\\/\s"']+[\\/][^\s"']*/g;

/** The value as text, with secrets masked and paths in a home folder cut to their last segment. */
export function redactForDisplay(value: unknown): string {
  return String(value ?? '')
    .replace(secretPattern, '$1=[redacted]')
    .replace(homePathPattern, sanitizePath);
}

/** The last segment of an absolute path, or the last three of a relative one. */
export function sanitizePath(value: unknown): string {
  const path = String(value ?? '')
    .trim()
    .replaceAll('\\', '/');
  const segments = path.split('/').filter(Boolean);
  const isAbsolute = /^(?:[A-Za-z]:)?\//.test(path) || path.includes('/Users/');
  if (isAbsolute) return segments.at(-1) ?? 'file';
  return segments.slice(-3).join('/');
}

/** The text on one line of at most `maxLength` characters. */
export function summarizeInline(text: string, maxLength = 72): string {
  const line = foldWhitespace(text);
  return line.length > maxLength ? `${line.slice(0, maxLength - 1)}…` : line;
}
