// Detects whether an attached file is an image for the model, and reads it for the shell. Access is
// limited to the folders where attachments are stored.
import { open, readFile, realpath, stat } from 'node:fs/promises';
import { homedir, tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { fileURLToPath } from 'node:url';
import { isReallyWithin, isWithin } from '@kivostrell/node-kit/path-containment';
import { MAX_UPLOAD_SIZE } from '../../../contracts/engine/limits.ts';
import type { ImageSniffReply, ImageToBase64Entry } from '../../../contracts/ipc/uploads.ts';
import { messageOf } from '../../../contracts/message-of.ts';
import { getKivoAgentWorkspaceDir } from '../engine-folders.ts';
import { getKivoAgentModule } from '../engine-module.ts';

const outside = 'path outside allowed roots';

export async function sniffImage(requested: string): Promise<ImageSniffReply> {
  try {
    const path = await validateImageIpcPath(requested);
    const { sniffImageMime } = await getKivoAgentModule();
    const file = await open(path);
    try {
      const { buffer, bytesRead } = await file.read(Buffer.alloc(16), 0, 16, 0);
      return sniffImageMime(buffer.subarray(0, bytesRead));
    } finally {
      await file.close();
    }
  } catch (error) {
    return { isImage: false, error: messageOf(error) };
  }
}

export async function readImages(request: {
  paths: string[];
  mediaTypes: string[];
  maxRawBytes?: number;
}): Promise<ImageToBase64Entry[]> {
  const { paths, mediaTypes, maxRawBytes = 0 } = request;
  const maxImageBytes = maxRawBytes > 0 ? maxRawBytes : MAX_UPLOAD_SIZE;
  const entries: ImageToBase64Entry[] = [];
  // Sequential, because twenty large images at once would use too much memory.
  for (const [index, path] of paths.entries()) {
    entries.push(await readImage(path, mediaTypes[index] ?? 'image/png', maxImageBytes));
  }
  return entries;
}

async function readImage(
  requested: string,
  mediaType: string,
  maxImageBytes: number,
): Promise<ImageToBase64Entry> {
  try {
    const path = await validateImageIpcPath(requested);
    const { size } = await stat(path);
    if (size > maxImageBytes) {
      return { error: `image too large: ${size} > ${maxImageBytes}`, reason: 'too_large' };
    }
    const bytes = await readFile(path);
    return { base64: bytes.toString('base64'), mediaType, size_bytes: bytes.length };
  } catch (error) {
    return { error: messageOf(error), reason: 'read_error' };
  }
}

/**
 * The file's real path. Throws if it is outside the allowed folders, directly or through a link.
 */
async function validateImageIpcPath(requested: string): Promise<string> {
  const path = resolve(requested.startsWith('file://') ? fileURLToPath(requested) : requested);
  const roots = [getKivoAgentWorkspaceDir(), join(homedir(), 'Downloads'), tmpdir()];
  if (!requested || !roots.some((root) => isWithin(root, path))) throw new Error(outside);
  const real = await realpath(path);
  if (!roots.some((root) => isReallyWithin(root, real))) throw new Error(outside);
  return real;
}
