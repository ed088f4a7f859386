// What the file tools do once a path has been checked. `path` is the name that the model used.
import { isUtf8 } from 'node:buffer';
import { statSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { basename, dirname, extname } from 'node:path';
import { decodeText, encodeText, isBinary } from '@kivostrell/node-kit/decode-text';
import { sniffImageMime } from '../images.ts';
import { findFiles, findFilesToSearch, searchFiles, splitLines } from './file-search.ts';
import { failed, type ToolOutput } from './tool.ts';

const maxReadLength = 100_000;
const maxFileBytes = 20_000_000;

/** The lines of a text file, from `offset` (one-based) on, or an image. */
export async function showFile(
  absolutePath: string,
  path: string,
  { offset = 1, limit }: { offset?: number | undefined; limit?: number | undefined } = {},
): Promise<string | ToolOutput> {
  const problem = findReadProblem(absolutePath, path, maxFileBytes);
  if (problem) return failed(problem);
  const bytes = await readFile(absolutePath);
  const image = sniffImageMime(bytes);
  if (image.isImage) {
    const { mediaType } = image;
    const content = `${path} is an image (${mediaType}, ${bytes.length} bytes).`;
    return { content, images: [{ mediaType, data: bytes.toString('base64') }] };
  }
  if (isBinary(bytes)) {
    return failed(`${path} is no text: ${bytes.length} bytes of ${extname(path) || 'data'}.`);
  }
  const { text, encoding, otherEncodings } = await decodeText(bytes);
  const shown = showLines(splitLines(text), offset, limit);
  if (encoding === 'utf-8') return shown;
  const others = otherEncodings.length > 0 ? `; it could also be ${otherEncodings.join(', ')}` : '';
  return `(decoded from ${encoding}${others})\n${shown}`;
}

function showLines(lines: string[], offset: number, limit: number | undefined): string {
  const text = lines.slice(offset - 1, limit && offset - 1 + limit).join('\n');
  if (text.length <= maxReadLength) return text || '(empty)';
  const shown = text.slice(0, maxReadLength);
  const next = offset + shown.split('\n').length - 1;
  if (next > offset) {
    // A line break at the end begins no further line.
    const count = lines.at(-1) ? lines.length : lines.length - 1;
    return `${shown}\n… cut here. The file has ${count} lines. Go on with offset ${next}.`;
  }
  const { length = 0 } = lines[offset - 1] ?? '';
  const advice = lines.length > offset ? ` Go on with offset ${offset + 1}.` : '';
  return `${shown}\n… cut here: line ${offset} has ${length} characters.${advice}`;
}

export function findReadProblem(absolutePath: string, path: string, maxBytes: number) {
  const found = statSync(absolutePath, { throwIfNoEntry: false });
  if (!found) return `There is no file ${path}.`;
  if (found.isDirectory()) return `${path} is a folder.`;
  if (!found.isFile()) return `${path} is not a regular file.`;
  return found.size > maxBytes ? `${path} is too large to read: ${found.size} bytes.` : undefined;
}

/** Users ask for their latest photo or invoice; who works on an app doesn't need the times. */
export async function listFolder(
  absolutePath: string,
  path: string,
  withTimes = false,
): Promise<string> {
  const found = statSync(absolutePath, { throwIfNoEntry: false });
  // An agent would take "no files" for an empty folder, or an empty archive.
  if (!found) return `There is no folder ${path}.`;
  if (!found.isDirectory()) return `${path} is no folder.`;
  const { files, isComplete } = await findFiles(absolutePath, { limit: 500 });
  if (files.length === 0) return `There are no files in ${path}.`;
  const lines = files.map(({ path, size, changedAt }) => {
    const time = withTimes && changedAt ? `, ${changedAt.toLocaleString('sv').slice(0, 16)}` : '';
    return `${path}  ${size} bytes${time}`;
  });
  if (isComplete) return lines.join('\n');
  const missing = 'The newest files and whole folders can be missing here: find them by a command.';
  return [...lines, `… and more. ${missing}`].join('\n');
}

/** Searches one file, or the files of a folder that match the glob `files`. */
export async function searchPath(
  target: string,
  pattern: string,
  files: string | undefined,
  signal: AbortSignal,
  onFound?: (path: string) => void,
): Promise<string | ToolOutput> {
  const entry = statSync(target, { throwIfNoEntry: false });
  if (!entry) return failed('There is no such file or folder.');
  const file = { files: [{ path: basename(target), size: entry.size }], isComplete: true };
  const found = entry.isFile()
    ? await searchFiles(dirname(target), file, pattern, signal, onFound, maxFileBytes)
    : await searchFiles(target, await findFilesToSearch(target, files), pattern, signal, onFound);
  if (typeof found === 'string') return failed(found);
  const { lines, notSearched } = found;
  return [...(lines.length > 0 ? lines : ['Nothing matches.']), ...notSearched].join('\n');
}

/** A file's text for an edit, or an error result. */
export async function readForEdit(
  absolutePath: string,
  path: string,
): Promise<string | ToolOutput> {
  const bytes = await readFile(absolutePath).catch(() => undefined);
  if (!bytes) return failed(`There is no file ${path}.`);
  // Decoding and encoding again would change bytes outside the edit.
  return isUtf8(bytes) ? bytes.toString('utf8') : failed(`${path} is not UTF-8 text.`);
}

/** Changes a file of the user. A text in an old encoding keeps it, and each byte outside the change. */
export async function reviseText(
  absolutePath: string,
  path: string,
  pieces: string[],
  revise: (text: string, ...pieces: string[]) => string | ToolOutput,
): Promise<string | Uint8Array | ToolOutput> {
  const bytes = await readFile(absolutePath).catch(() => undefined);
  if (!bytes || isUtf8(bytes) || isBinary(bytes)) {
    const text = await readForEdit(absolutePath, path);
    return typeof text === 'string' ? revise(text, ...pieces) : text;
  }
  const { encoding } = await decodeText(bytes);
  const encoded = pieces.map((piece) => encodeText(piece, encoding));
  if (encoded.includes(undefined)) {
    return failed(
      `${path} is in ${encoding}, which cannot be written here. Change it by a script.`,
    );
  }
  // In Latin-1, each byte is a character.
  const asLatin1 = (piece: Uint8Array = bytes) => Buffer.from(piece).toString('latin1');
  const revised = revise(asLatin1(), ...encoded.map(asLatin1));
  return typeof revised === 'string' ? Buffer.from(revised, 'latin1') : revised;
}

/** The changed text, or an error result if `oldText` is missing or ambiguous. */
export function replaceText(
  text: string,
  oldText: string,
  newText: string,
  all: boolean,
): string | ToolOutput {
  // Models write bare line feeds even where the file has none.
  const usesCrLf = text.includes('\r\n') && !(/(?<!\r)\n/.test(text) && text.includes(oldText));
  const adapt = (piece: string) => (usesCrLf ? piece.replace(/\r?\n/g, '\r\n') : piece);
  const pieces = text.split(adapt(oldText));
  if (pieces.length === 1) return failed('The old text is not in the file. Read it again.');
  if (pieces.length > 2 && !all) {
    return failed(`The old text is there ${pieces.length - 1} times. Give more of it.`);
  }
  return pieces.join(adapt(newText));
}
