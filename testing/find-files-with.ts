import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';

/** The files under the folder that contain one of the texts, such as a secret. */
export function findFilesWith(texts: string[], folder: string): string[] {
  return readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => join(entry.parentPath, entry.name))
    .filter((file) => {
      const bytes = readFileSync(file);
      return texts.some((text) => bytes.includes(text));
    });
}
