// Node only.
import { createHash } from 'node:crypto';
import { setImmediate as nextTurn } from 'node:timers/promises';

const sliceBytes = 2 * 1024 * 1024;

/** Hashes in slices, so that a large file does not block the event loop. */
export async function hexDigest(bytes: Uint8Array, algorithm = 'sha256'): Promise<string> {
  const hash = createHash(algorithm);
  for (let start = 0; start < bytes.length; start += sliceBytes) {
    if (start > 0) await nextTurn();
    hash.update(bytes.subarray(start, start + sliceBytes));
  }
  return hash.digest('hex');
}

/** The checksum that an install request carries. */
export async function packageChecksum(bytes: Uint8Array): Promise<string> {
  return `sha256:${await hexDigest(bytes)}`;
}
