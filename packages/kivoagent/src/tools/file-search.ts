import type { Dirent } from 'node:fs';
import { readdir, readFile, stat } from 'node:fs/promises';
import { join, relative, sep } from 'node:path';
import { createContext, Script } from 'node:vm';
import { decodeText, isBinary } from '@kivostrell/node-kit/decode-text';
import picomatch from 'picomatch';
import { documents } from '../files/from-others.ts';

const leftOut = new Set(['node_modules', '.git', '.DS_Store']);

interface FoundFiles {
  files: { path: string; size: number; changedAt?: Date }[];
  isComplete: boolean;
}

/** Lists the files below a folder, breadth first and sorted by name. Symlinks are not followed. */
export async function findFiles(
  root: string,
  { limit, matches }: { limit: number; matches?: (path: string) => boolean },
): Promise<FoundFiles> {
  const files: FoundFiles['files'] = [];
  const waiting = [root];
  for (let dir = waiting.shift(); dir !== undefined; dir = waiting.shift()) {
    const entries: Dirent[] = await readdir(dir, { withFileTypes: true }).catch(() => []);
    entries.sort((one, other) => one.name.localeCompare(other.name));
    for (const entry of entries) {
      if (leftOut.has(entry.name) || entry.name.startsWith('.run-snapshot-')) continue;
      const absolutePath = join(dir, entry.name);
      if (entry.isDirectory()) waiting.push(absolutePath);
      if (!entry.isFile()) continue;
      const path = relative(root, absolutePath).split(sep).join('/');
      if (matches && !matches(path)) continue;
      if (files.length === limit) return { files, isComplete: false };
      const found = await stat(absolutePath).catch(() => undefined);
      if (found) files.push({ path, size: found.size, changedAt: found.mtime });
    }
  }
  return { files, isComplete: true };
}

/** A pattern without a slash matches the file name in any folder. Models on Windows write "src\*.js". */
export function globMatcher(glob: string): (path: string) => boolean {
  const pattern = glob.replace(/\\(?=[\p{L}\p{N}_*])/gu, '/');
  return picomatch(pattern, { dot: true, basename: !pattern.includes('/') });
}

const maxLineLength = 300;
/** What a long line shows before its match. */
const leadLength = 100;
const maxLines = 200;
/** Of a folder; a file that is named itself is searched if it can be read. */
const maxFileBytes = 2_000_000;
const maxFiles = 5_000;

export function findFilesToSearch(folder: string, glob: string | undefined): Promise<FoundFiles> {
  return findFiles(folder, { limit: maxFiles, ...(glob && { matches: globMatcher(glob) }) });
}

/**
 * `path:line: text` for every matching line, then what was not searched, or why the search failed: without
 * the rest, an agent would take "nothing found" for "nothing there".
 */
export async function searchFiles(
  root: string,
  { files, isComplete }: FoundFiles,
  pattern: string,
  signal: AbortSignal,
  onFound?: (path: string) => void,
  maxBytes = maxFileBytes,
): Promise<{ lines: string[]; notSearched: string[] } | string> {
  const match = createMatcher(pattern);
  if (typeof match === 'string') return match;
  const found: string[] = [];
  const skipped = { documents: [] as string[], large: [] as string[] };
  for (const file of files) {
    signal.throwIfAborted();
    const isLarge = file.size > maxBytes;
    const bytes = isLarge
      ? undefined
      : await readFile(join(root, file.path)).catch(() => Buffer.of());
    // By the content: some programs save web pages under the names of documents.
    if (!bytes || isBinary(bytes) || bytes.indexOf('%PDF') === 0) {
      if (documents.test(file.path)) skipped.documents.push(file.path);
      else if (isLarge) skipped.large.push(file.path);
      continue;
    }
    const lines = match(splitLines((await decodeText(bytes)).text));
    if (typeof lines === 'string') return lines;
    if (lines.length > 0) onFound?.(join(root, file.path));
    for (const [number, line, place] of lines) {
      found.push(`${file.path}:${number}: ${excerptOf(line, place)}`);
      if (found.length === maxLines) return { lines: [...found, '… and more'], notSearched: [] };
    }
  }
  return { lines: found, notSearched: describeSkipped(skipped, isComplete) };
}

function describeSkipped(
  { documents, large }: Record<'documents' | 'large', string[]>,
  isComplete: boolean,
): string[] {
  const listed = (paths: string[]) =>
    paths.slice(0, 50).join(', ') + (paths.length > 50 ? ` and ${paths.length - 50} more` : '');
  return [
    documents.length > 0 &&
      `Not searched: ${listed(documents)}. Read such documents with the tools for them, or search them all by a command.`,
    large.length > 0 &&
      `Not searched, as they are large: ${listed(large)}. Search them by a command.`,
    !isComplete && `Only the first ${maxFiles} files were searched. Name a folder further down.`,
  ].filter((line) => line !== false);
}

/** A conversation's log has a whole message on each line, so the match may be far from its start. */
function excerptOf(line: string, place: number): string {
  const text = line.trim();
  const start = place - (line.length - line.trimStart().length) - leadLength;
  if (text.length <= maxLineLength || start <= 0) return text.slice(0, maxLineLength);
  return `…${text.slice(start, start + maxLineLength)}`;
}

/** Old formats of Mac programs end lines with a carriage return alone. */
export const splitLines = (text: string) => text.split(text.includes('\n') ? '\n' : '\r');

/**
 * Matches a text line by line. The model's pattern may backtrack catastrophically, so it runs with
 * a timeout to keep the main process responsive.
 */
function createMatcher(pattern: string) {
  const context = createContext({ pattern, lines: [''] });
  try {
    new Script(`expression = new RegExp(pattern, 'iu')`).runInContext(context);
  } catch (error) {
    return `The pattern is no regular expression: ${(error as Error).message}`;
  }
  const search = new Script(
    'lines.flatMap((line, at) => (expression.test(line) ? [[at + 1, line, line.search(expression)]] : []))',
  );
  return (lines: string[]): [number: number, line: string, place: number][] | string => {
    context.lines = lines;
    try {
      return search.runInContext(context, { timeout: 1_000 });
    } catch {
      return 'The pattern takes too long. Use a simpler one.';
    }
  };
}
