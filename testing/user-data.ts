import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { onTestFinished, vi } from 'vitest';

/** Gives the running test a user-data folder of its own. */
export async function useTemporaryUserData(): Promise<string> {
  const folder = await mkdtemp(join(tmpdir(), 'user-data-'));
  vi.stubEnv('KIVOSTRELL_USER_DATA_DIR', folder);
  onTestFinished(async () => {
    vi.unstubAllEnvs();
    // An app's log may be written a moment later.
    await rm(folder, { recursive: true, force: true, maxRetries: 10 });
  });
  return folder;
}
