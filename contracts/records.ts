// Use this and `ownValue` to inspect untrusted values (from app pages, packages, models), so that a
// name such as "constructor" or "__proto__" never reaches a prototype.

export function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

/** The table's own entry of this name; undefined for inherited properties. */
export function ownValue<T>(table: Readonly<Record<string, T>>, key: string): T | undefined {
  return Object.hasOwn(table, key) ? table[key] : undefined;
}

export function isText(value: unknown): value is string {
  return typeof value === 'string' && value !== '';
}

export function isOneOf<T>(list: readonly T[], value: unknown): value is T {
  return (list as readonly unknown[]).includes(value);
}

/** Undefined unless the text is a JSON object. */
export function parseRecord(text: string): Record<string, unknown> | undefined {
  try {
    const value: unknown = JSON.parse(text);
    return isRecord(value) ? value : undefined;
  } catch {
    return undefined;
  }
}

// Lenient readers: a value of another type counts as empty.
export const recordOf = (value: unknown): Record<string, unknown> => (isRecord(value) ? value : {});
export const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);
export const recordsOf = (value: unknown) => listOf(value).filter(isRecord);
export const textOf = (value: unknown) => (typeof value === 'string' ? value : '');
export const textsOf = (value: unknown) => listOf(value).filter(isText);
export const textOrUndefined = (value: unknown) => (isText(value) ? value : undefined);
export const trimmed = (value: unknown) => textOf(value).trim();
