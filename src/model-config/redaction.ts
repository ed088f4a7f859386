// Redacts secrets from error messages before they are shown or stored.
import { messageOf } from '../../contracts/message-of.ts';

const redactions: readonly [RegExp, string][] = [
  [/(?<!\w)sk-[\w-]*\w/g, '[redacted-key]'],
  [/(?<!\w)(bearer\s+)[^\s,;)'"]+/gi, '$1[redacted-secret]'],
  [
    /(?<!\w)((?:api[-_ ]?key|token|authorization|bearer)(?:\\?["'])?\s*[:=]\s*)(\\?["'])(?:(?!\2).)+\2/gi,
    '$1$2[redacted-secret]$2',
  ],
  [
    /(?<!\w)((?:api[-_ ]?key|token|authorization|bearer)\s*[:=]\s*)[^\s,;)'"]+/gi,
    '$1[redacted-secret]',
  ],
  [/https?:\/\/[^\s<>'"?]+/gi, '[redacted-url]'],
];

export const sanitizeFailureDetail = (text: string): string =>
  redactions.reduce((left, [pattern, mark]) => left.replace(pattern, mark), text);

/** Redacts every `error` string inside a record, at any depth. */
export function sanitizeErrorFields<T>(value: T): T {
  return JSON.parse(JSON.stringify(value), (name, part) =>
    name === 'error' && typeof part === 'string' ? sanitizeFailureDetail(part) : part,
  );
}

export function sanitizeErrorForThrow(error: unknown): Error {
  const clean = new Error(sanitizeFailureDetail(messageOf(error)), {
    ...(error instanceof Error && { cause: error }),
  });
  if (error instanceof Error) clean.name = error.name;
  return clean;
}
