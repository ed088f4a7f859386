// Reads and writes files whose paths come from an app and must stay inside one folder.
import { isUtf8 } from 'node:buffer';
import type { Stats } from 'node:fs';
import { chmod, mkdir, readFile, stat } from 'node:fs/promises';
import { basename, dirname, resolve } from 'node:path';
import { atomicWrite } from '@kivostrell/node-kit/atomic-write';
import { decodeText } from '@kivostrell/node-kit/decode-text';
import { isReallyWithin, resolveRealPath } from '@kivostrell/node-kit/path-containment';
import { BridgeError } from '../../contracts/app-bridge/errors.ts';
import { validateFileWriteContent } from '../../contracts/requests/file-content.ts';
import { sanitizeRelativePath } from '../app-home/app-paths.ts';
import { MAX_FILE_READ_SIZE } from '../host-services/file-dialogs.ts';

type Encoding = 'utf-8' | 'base64';

/** The last write of each file that has one under way. */
const lastWrites = new Map<string, Promise<unknown>>();

/** The real path of a file below `root`. Percent signs are part of a name and are never decoded. */
export function resolveContained(root: string, relativePath: string): string {
  const safePath = sanitizeRelativePath(relativePath);
  const path = safePath && resolve(root, safePath);
  if (!path || !isReallyWithin(root, path)) {
    throw new BridgeError('PERMISSION_DENIED', `Path traversal blocked: ${relativePath}`);
  }
  return resolveRealPath(path);
}

/** Waits for earlier writes, so that calls take effect in the order in which the app made them. */
export async function statExisting(path: string): Promise<Stats> {
  await lastWrites.get(path);
  return stat(path).catch((error) => {
    if (error.code !== 'ENOENT' && error.code !== 'ENOTDIR') throw error;
    throw new BridgeError('NOT_FOUND', `No such file: ${basename(path)}`);
  });
}

export async function readContent(path: string, given?: Encoding | null) {
  const encoding = given ?? 'utf-8';
  const facts = await statExisting(path);
  if (!facts.isFile()) throw notAFile(path);
  assertSizeWithin(facts.size, MAX_FILE_READ_SIZE);
  const bytes = await readFile(path);
  // An app that writes UTF-8 back must find its byte order mark in the text.
  const isPlain = encoding === 'base64' || isUtf8(bytes);
  const content = isPlain ? bytes.toString(encoding) : (await decodeText(bytes)).text;
  return { ok: true as const, content, encoding, size: bytes.length };
}

export async function writeContent(
  path: string,
  { content, encoding }: { content: string; encoding?: Encoding | null | undefined },
) {
  const problem = validateFileWriteContent({ content, encoding });
  if (problem) throw new BridgeError('FILE_TOO_LARGE', problem);
  const bytes = Buffer.from(content, encoding ?? 'utf-8');
  const written = Promise.resolve(lastWrites.get(path)).then(() => replaceFile(path, bytes));
  const settled = written.catch(() => {});
  lastWrites.set(path, settled);
  await written.finally(() => lastWrites.get(path) === settled && lastWrites.delete(path));
  return { ok: true as const, size: bytes.length };
}

async function replaceFile(path: string, bytes: Uint8Array): Promise<void> {
  const before = await stat(path).catch(() => undefined);
  if (before && !before.isFile()) throw notAFile(path);
  await mkdir(dirname(path), { recursive: true });
  await atomicWrite(path, bytes);
  if (before) await chmod(path, before.mode);
}

export function assertSizeWithin(size: number, maxSize: number): void {
  if (size <= maxSize) return;
  const message = `File size ${inMiB(size)}MB exceeds ${inMiB(maxSize)}MB limit`;
  throw new BridgeError('FILE_TOO_LARGE', message);
}

export const inMiB = (bytes: number) => (bytes / 1024 / 1024).toFixed(1);

export const notAFile = (path: string) =>
  new BridgeError('INVALID_ARGS', `Not a file: ${basename(path)}`);
