// Desktop-wide log streams: one active file with a size limit and one gzip archive before it.
import {
  appendFileSync,
  mkdirSync,
  readFileSync,
  renameSync,
  statSync,
  unlinkSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { gzipSync } from 'node:zlib';

const DEFAULT_MAX_BYTES = 5 * 1024 * 1024;

interface SystemLogWriterOptions {
  /** Also the stem of the file names. */
  name: string;
  dir: string;
  /** The active file is archived before a line would take it past this size. */
  maxBytes?: number;
}

/** `append` has handed the line to the operating system when it returns. No method throws. */
export interface SystemLogWriter {
  append(line: string): void;
  appendJson(record: object): void;
  size(): number;
  activePath(): string;
  archivePath(): string;
}

export function createSystemLogWriter(options: SystemLogWriterOptions): SystemLogWriter {
  const { name, dir, maxBytes = DEFAULT_MAX_BYTES } = options;
  if (!Number.isFinite(maxBytes) || maxBytes <= 0) {
    throw new Error(`[system-writer] invalid maxBytes: ${maxBytes}`);
  }
  if (!/^[a-zA-Z0-9_-]+$/.test(name)) {
    throw new Error(`[system-writer] invalid name (must match [a-zA-Z0-9_-]+): ${name}`);
  }
  const activeFile = join(dir, `${name}.jsonl`);
  const archiveFile = join(dir, `${name}.1.gz`);
  let bytes = readInitialSize(activeFile);
  let folderMade = false;

  function append(line: string): void {
    const text = line.endsWith('\n') ? line : `${line}\n`;
    const length = Buffer.byteLength(text);
    if (bytes > 0 && bytes + length > maxBytes) rotate();
    try {
      if (!folderMade) mkdirSync(dir, { recursive: true });
      folderMade = true;
      appendFileSync(activeFile, text);
      bytes += length;
    } catch (error) {
      folderMade = false;
      warn('append', error);
    }
  }

  function rotate(): void {
    try {
      const temporary = `${archiveFile}.tmp`;
      writeFileSync(temporary, gzipSync(readFileSync(activeFile)));
      renameSync(temporary, archiveFile);
      unlinkSync(activeFile);
      bytes = 0;
    } catch (error) {
      warn('rotation', error);
    }
  }

  function appendJson(record: object): void {
    let line: string;
    try {
      line = JSON.stringify(record);
    } catch (error) {
      warn('stringify', error);
      return;
    }
    append(line);
  }

  function warn(step: string, error: unknown): void {
    console.warn(`[system-writer:${name}] ${step} failed: ${(error as Error).message}`);
  }

  return {
    append,
    appendJson,
    size: () => bytes,
    activePath: () => activeFile,
    archivePath: () => archiveFile,
  };
}

function readInitialSize(file: string): number {
  try {
    return statSync(file).size;
  } catch {
    return 0;
  }
}
