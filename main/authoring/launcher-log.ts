import { appendFileSync, mkdirSync, renameSync, statSync } from 'node:fs';
import { join } from 'node:path';

const maxBytes = 5 * 1024 * 1024;

/** Appends to `logs/sdk-iframe.log`, and keeps one earlier file. Never throws. */
export function createLauncherLog(userData: string): (line: string) => void {
  const folder = join(userData, 'logs');
  const path = join(folder, 'sdk-iframe.log');
  return (line) => {
    try {
      const size = statSync(path, { throwIfNoEntry: false })?.size;
      if (size === undefined) mkdirSync(folder, { recursive: true });
      else if (size > maxBytes) renameSync(path, `${path}.1`);
      appendFileSync(path, `${line} (${new Date().toISOString()})\n`);
    } catch {
      // The server must start even if its log cannot be written.
    }
  };
}
