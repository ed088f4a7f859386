// Tests never touch the folders of the person who runs them.
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

export default function setUp(): () => void {
  const folder = mkdtempSync(join(tmpdir(), 'kivostrell-test-'));
  process.env.HOME = folder;
  process.env.USERPROFILE = folder;
  process.env.KIVOSTRELL_USER_DATA_DIR = join(folder, 'user-data');
  return () => rmSync(folder, { recursive: true, force: true });
}
