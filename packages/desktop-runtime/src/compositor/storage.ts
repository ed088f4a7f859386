// The browser keeps the storage of all pages in a folder named after the compositor's app id.
import { createHash } from 'node:crypto';
import { globSync, mkdirSync, renameSync, rmSync, statSync } from 'node:fs';
import { dirname, join } from 'node:path';

const rootOf = (profileFolder: string) => join(profileFolder, 'Default', 'Storage', 'ext');

/** The storage folders of all installations of the compositor, newest first. */
export function listStorageFolders(profileFolder: string): string[] {
  const root = rootOf(profileFolder);
  // A name is base64, so it ends with "=", and each slash in it makes another level.
  return globSync('**/*=', { cwd: root })
    .map((name) => join(root, name))
    .sort((one, other) => statSync(other).mtimeMs - statSync(one).mtimeMs);
}

/**
 * Hands the newest of the `earlier` folders to a new installation, unless one of them is its own.
 * No browser may be running on the profile.
 */
export function adoptStorage(profileFolder: string, siteId: string, earlier: string[]): void {
  const target = join(rootOf(profileFolder), storageNameOf(siteId));
  const [newest] = earlier;
  if (!newest || earlier.includes(target)) return;
  rmSync(target, { recursive: true, force: true });
  mkdirSync(dirname(target), { recursive: true });
  renameSync(newest, target);
}

function storageNameOf(siteId: string): string {
  const sha256 = (data: string | Buffer) => createHash('sha256').update(data).digest();
  const digits = sha256(sha256(`isolated-app://${siteId}/`)).toString('hex', 0, 16);
  const webAppId = digits.replace(/./g, (digit) =>
    'abcdefghijklmnop'.charAt(Number.parseInt(digit, 16)),
  );
  return `i${sha256(webAppId).toString('base64')}`;
}
