// Global set-up: redirects the home and temporary folders, so that tests never touch the user's
// files. Everything is removed at the end, including what aborted tests left behind.
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

export default function setUp(): () => void {
  // A short name: socket paths have a length limit.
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
    // Workers and the programs that tests start then compile each module only once per run.
    NODE_COMPILE_CACHE: join(folder, 'node-compile-cache'),
  });
  return () => rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
}
