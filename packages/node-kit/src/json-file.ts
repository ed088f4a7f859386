import { readFileSync } from 'node:fs';

/** Undefined if the file is missing or holds no JSON object. Nobody has checked its fields. */
export function readJsonObject<T = Record<string, unknown>>(path = ''): T | undefined {
  try {
    const content = JSON.parse(readFileSync(path, 'utf8'));
    return content && typeof content === 'object' && !Array.isArray(content) ? content : undefined;
  } catch {
    return undefined;
  }
}
