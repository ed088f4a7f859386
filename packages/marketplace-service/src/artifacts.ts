// Packages on disk, named by their digest, each with its unpacked files beside it for previews.
import { createHash, randomUUID } from 'node:crypto';
import { existsSync, renameSync } from 'node:fs';
import { mkdir, readdir, rename, rm, stat, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { messageOf } from '../../../contracts/message-of.ts';
import { readAppV2Manifest } from '../../../contracts/package/app-dir-reader.ts';
import { unpackKivo } from '../../../contracts/package/zip/unpack.ts';
import { ApiError } from './errors.ts';

/** Every `sha256` here has been validated as a hex digest, so it is safe in a path. */
export class Artifacts {
  readonly #root: string;

  constructor(root: string) {
    this.#root = root;
  }

  packagePath = (sha256: string) => join(this.#root, sha256, 'app.kivo');
  filesDir = (sha256: string) => join(this.#root, sha256, 'files');

  /** Undefined until the package has been stored. */
  readManifest(sha256: string) {
    return readAppV2Manifest(this.filesDir(sha256));
  }

  /** Stores nothing unless the bytes have this digest and are a valid package. */
  async store(sha256: string, bytes: Uint8Array): Promise<void> {
    if (createHash('sha256').update(bytes).digest('hex') !== sha256) {
      throw new ApiError(400, 'E_DIGEST_MISMATCH', 'The package was damaged on its way.');
    }
    const [staging, target] = [join(this.#root, `.${randomUUID()}`), join(this.#root, sha256)];
    await mkdir(staging, { recursive: true });
    try {
      await unpackKivo(bytes, join(staging, 'files')).catch((error) => {
        throw new ApiError(422, 'E_BAD_PACKAGE', `The package is invalid: ${messageOf(error)}`);
      });
      await writeFile(join(staging, 'app.kivo'), bytes, { flush: true });
      await rename(staging, target).catch((error) => {
        if (!existsSync(target)) throw error;
      });
    } finally {
      await rm(staging, { recursive: true, force: true });
    }
  }

  /** Also removes what a crash has left of an upload. */
  async removeUnused(isUsed: (sha256: string) => boolean, storedBefore: number): Promise<void> {
    if (!existsSync(this.#root)) return;
    for (const name of await readdir(this.#root)) {
      const path = join(this.#root, name);
      if ((await stat(path)).mtimeMs >= storedBefore || isUsed(name)) continue;
      // In one step: a new upload of the same package must find all of it or nothing.
      const removed = join(this.#root, `.${randomUUID()}`);
      renameSync(path, removed);
      await rm(removed, { recursive: true, force: true });
    }
  }
}
