// Reads the lists of published and of installed downloads.
import type { z } from 'zod';
import { messageOf } from '../../../contracts/message-of.ts';

export interface ListFormat<T> {
  schema: z.ZodType<T>;
  /** Begins every error, such as "[tool-fetcher]". */
  tag: string;
  /** Names a list that isn't JSON. */
  name: string;
  /** For one bad entry; the schema has the messages for the rest. */
  malformedEntry(key: PropertyKey, entry: unknown): string;
}

/** One bad entry rejects the whole list, so that a damaged one cannot lead to an install. */
export function parseList<T>(text: string, format: ListFormat<T>): T {
  const { schema, tag, name, malformedEntry } = format;
  let list: unknown;
  try {
    list = JSON.parse(text);
  } catch (error) {
    throw new Error(`${tag} ${name} is not valid JSON: ${messageOf(error)}`);
  }
  const { data, error } = schema.safeParse(list);
  if (!error) return data;
  const { path = [], message } = error.issues[0] ?? {};
  const [field, key] = path;
  if (field === undefined || key === undefined) throw new Error(`${tag} ${message}`);
  const entries = (list as Record<PropertyKey, Record<PropertyKey, unknown>>)[field];
  throw new Error(`${tag} ${malformedEntry(key, entries?.[key])}`);
}
