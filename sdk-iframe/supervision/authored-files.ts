import { createHash } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { listAppFiles } from '../../contracts/package/read-app-folder.ts';

/** Changes when any file that would be packed does. Empty if the folder cannot be read. */
export function fingerprintAppFiles(dir: string): string {
  try {
    const hash = createHash('sha256');
    for (const path of listAppFiles(dir).sort()) {
      const content = readFileSync(join(dir, path));
      hash.update(`${path}\0${content.length}\0`).update(content);
    }
    return hash.digest('hex');
  } catch {
    return '';
  }
}
