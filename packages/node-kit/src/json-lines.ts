// Append-only logs that stay readable after a crash in the middle of a write.
import {
  closeSync,
  fstatSync,
  fsyncSync,
  mkdirSync,
  openSync,
  readFileSync,
  readSync,
  writeFileSync,
} from 'node:fs';
import { dirname } from 'node:path';

/** Appends a line, first terminating any partial line left by a crash or a full disk. */
export function appendLine(path: string, line: string, { flush = false } = {}): void {
  const file = openSync(path, 'a+');
  try {
    writeFileSync(file, endsInsideLine(file) ? `\n${line}\n` : `${line}\n`);
    if (flush) flushIfSupported(file);
  } finally {
    closeSync(file);
  }
}

/** Creates the folder if needed. */
export function appendJsonLine(path: string, record: object, options?: { flush?: boolean }): void {
  const line = JSON.stringify(record);
  try {
    appendLine(path, line, options);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error;
    mkdirSync(dirname(path), { recursive: true });
    appendLine(path, line, options);
  }
}

/** Undefined if the file cannot be read. */
export function readJsonLines<Line extends object>(path: string): Line[] | undefined {
  try {
    return parseJsonLines(readFileSync(path, 'utf8'));
  } catch {
    return undefined;
  }
}

/** Skips every line that is not a JSON object. */
export function parseJsonLines<Line extends object>(text: string): Line[] {
  return text.split('\n').flatMap((line) => {
    try {
      return line.trimStart().startsWith('{') ? [JSON.parse(line)] : [];
    } catch {
      return [];
    }
  });
}

function endsInsideLine(file: number): boolean {
  const { size } = fstatSync(file);
  const lastByte = new Uint8Array(1);
  return size > 0 && readSync(file, lastByte, 0, 1, size - 1) === 1 && lastByte[0] !== 0x0a;
}

function flushIfSupported(file: number): void {
  try {
    fsyncSync(file);
  } catch {
    // Some network file systems cannot flush.
  }
}
