// Tests never touch the folders of the person who runs them, and leave nothing behind: whatever
// they put into the temporary folder goes at the end, also that of a test that was broken off.
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

export default function setUp(): () => void {
  // A short name: the system limits the length of the names of sockets.
  const folder = mkdtempSync(join(tmpdir(), 'kivo-'));
  const home = join(folder, 'home');
  mkdirSync(home);
  Object.assign(process.env, {
    TMPDIR: folder,
    TEMP: folder,
    TMP: folder,
    HOME: home,
    USERPROFILE: home,
    KIVOSTRELL_USER_DATA_DIR: join(home, 'user-data'),
  });
  return () => rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
}
