// Append-only logs that stay readable after a crash in the middle of a write.
import {
  closeSync,
  fstatSync,
  fsyncSync,
  mkdirSync,
  openSync,
  readFileSync,
  readSync,
  statSync,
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

/** The whole text, or only the newest lines that fit into `maxBytes`. */
export function readNewestLines(path: string, maxBytes: number): string {
  const start = statSync(path).size - maxBytes;
  if (start <= 0) return readFileSync(path, 'utf8');
  const file = openSync(path, 'r');
  try {
    const tail = Buffer.alloc(maxBytes);
    const length = readSync(file, tail, 0, maxBytes, start);
    return tail.toString('utf8', tail.indexOf('\n') + 1, length);
  } finally {
    closeSync(file);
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
function parseJsonLines<Line extends object>(text: string): Line[] {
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
