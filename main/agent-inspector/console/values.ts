// The snapshot reads stores that it doesn't own, so any value may be missing or of the wrong type.
import { isText } from '../../../contracts/records.ts';

export const MAX_ITEMS_PER_SECTION = 50;

export const textOf = (value: unknown) => (isText(value) ? value : null);

export const collapseSpaces = (text: string) => text.trim().replace(/\s+/g, ' ');

export const clip = (text: string, length: number) =>
  text.length > length ? `${text.slice(0, length)}...` : text;

export const sum = (numbers: number[]) => numbers.reduce((total, one) => total + one, 0);

export const parseJson = (value: unknown): unknown => attempt(() => JSON.parse(String(value)));

/** Undefined if the read fails. */
export function attempt<T>(read: () => T): T | undefined {
  try {
    return read();
  } catch {
    return undefined;
  }
}
