import { readFileSync } from 'node:fs';

let version: string | undefined;

/** "0.0.0" when the program has none. */
export function getAppVersion(): string {
  if (version === undefined) {
    try {
      const file = new URL('../../package.json', import.meta.url);
      version = String(JSON.parse(readFileSync(file, 'utf8')).version ?? '0.0.0');
    } catch {
      version = '0.0.0';
    }
  }
  return version;
}
