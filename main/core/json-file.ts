import { readFileSync } from 'node:fs';
import { isRecord } from '../../contracts/records.ts';

/** Undefined if the file is missing or holds no JSON object. */
export function readJsonObject(path: string): Record<string, unknown> | undefined {
  try {
    const content: unknown = JSON.parse(readFileSync(path, 'utf8'));
    return isRecord(content) ? content : undefined;
  } catch {
    return undefined;
  }
}
