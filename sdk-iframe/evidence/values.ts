// Lenient readers for app files and log entries, whose shape nobody has checked.
import { readJsonRecord } from '../../contracts/package/app-dir-reader.ts';

export type Fields = Record<string, unknown>;

/** Without its empty items. Empty if the value is no list. */
export const listOf = (value: unknown): unknown[] =>
  Array.isArray(value) ? value.filter(Boolean) : [];

export function textOf(value: unknown, maxLength?: number): string {
  if (value === undefined || value === null) return '';
  return (typeof value === 'string' ? value : JSON.stringify(value)).slice(0, maxLength);
}

/** Null if the file is missing, unreadable or not a JSON object. */
export function readJsonOrNull(folder: string, name: string): Fields | null {
  try {
    return readJsonRecord(folder, name) ?? null;
  } catch {
    return null;
  }
}
