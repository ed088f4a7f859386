// Files that the user picks in the open dialog, which also records their paths as approved.
import { extname } from 'node:path';
import { decode, decodeText, isBinary } from '@kivostrell/node-kit/decode-text';
import { pickerActions } from '../../../contracts/app-bridge/actions/files.ts';
import { BridgeError } from '../../../contracts/app-bridge/errors.ts';
import type { PickedFile, PickedPath } from '../../../contracts/ipc/host-services.ts';
import { messageOf } from '../../../contracts/message-of.ts';
import { mimeTypeForExtension } from '../../../contracts/requests/file-content.ts';
import { mayAskUser, noteDecline } from '../../app-access/declined-questions.ts';
import { findDialogPlace } from '../../app-views/dialog-window.ts';
import { MAX_FILE_READ_SIZE, pickPath, readAllowedFile } from '../../host-services/file-dialogs.ts';
import { assertSizeWithin } from '../contained-files.ts';
import { defineFamily } from '../family.ts';

/** A larger text has enough letters to tell its encoding. */
const MAX_DOUBTFUL_BYTES = 2 * 1024 * 1024;
const appsWithOpenDialog = new Set<string>();

export const pickerFamily = defineFamily(pickerActions, {
  'fs.pick': async ({ accept, directory, maxSize = MAX_FILE_READ_SIZE }, { appId }) => {
    const picked = await pick(appId, accept, directory);
    if (picked.cancelled) return null;
    if (!picked.directory) {
      assertSizeWithin(picked.size, Math.min(maxSize, MAX_FILE_READ_SIZE));
      return readPicked(picked);
    }
    const files = [];
    for (const file of picked.files.filter(({ size }) => size <= maxSize)) {
      const read = await readPicked(file).catch(() => undefined);
      if (read) files.push({ ...read, relativePath: file.relativePath });
    }
    const { name, totalSize, truncated } = picked;
    const isWhole = !truncated && files.length === picked.files.length;
    return { directory: true, name, files, totalSize, ...(!isWhole && { truncated: true }) };
  },
  'fs.bookmark.pick': async ({ accept, directory }, { appId }) => {
    const picked = await pick(appId, accept, directory);
    if (picked.cancelled) return null;
    const path = picked.directory ? picked.dirPath : picked.filePath;
    return { name: picked.name, path, directory: picked.directory === true };
  },
});

/** One dialog per app, so that an app can't bury the window under them. */
async function pick(appId: string, accept?: string[], directory?: boolean): Promise<PickedPath> {
  if (appsWithOpenDialog.has(appId)) {
    throw new BridgeError('RATE_LIMITED', 'A file dialog of this app is already open');
  }
  if (!mayAskUser(appId)) {
    throw new BridgeError(
      'RATE_LIMITED',
      'The user has cancelled several file dialogs of this app',
    );
  }
  appsWithOpenDialog.add(appId);
  try {
    const picked = await pickPath(accept, directory, appId, findDialogPlace(appId));
    if (picked.cancelled) noteDecline(appId);
    return picked;
  } finally {
    appsWithOpenDialog.delete(appId);
  }
}

export async function readPicked(
  { name, size, filePath }: Omit<PickedFile, 'relativePath'>,
  read = readAllowedFile,
) {
  const bytes = await read(filePath).catch((error) => {
    throw new BridgeError('READ_ERROR', messageOf(error) || 'Failed to read file');
  });
  const knownType = mimeTypeForExtension(extname(name));
  if (isBinary(bytes)) {
    const encoding = 'base64' as const;
    return { name, size, content: bytes.toString(encoding), encoding, mimeType: knownType };
  }
  const { text, otherEncodings } = await decodeText(bytes);
  const isDoubtful = otherEncodings.length > 0 && bytes.length <= MAX_DOUBTFUL_BYTES;
  return {
    name,
    size,
    content: text,
    encoding: 'utf-8' as const,
    mimeType: knownType === 'application/octet-stream' ? 'text/plain' : knownType,
    ...(isDoubtful && {
      otherReadings: otherEncodings.map((one) => decode(one, bytes)),
    }),
  };
}
