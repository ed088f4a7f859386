// Global set-up of the desktop tests. It builds what has changed, so that none passes on old pages.
// Installing the compositor into a new browser profile is half the cost of a first start, so it is
// done once, and `openDesktop` copies the result.
import { mkdtempSync, rmSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { WEB_PROFILE_FOLDER } from '../main/core/paths.ts';
import { openDesktop } from './desktop-driver.ts';
import { ensureBuilt } from './ensure-built.ts';

export default async function setUp(): Promise<() => Promise<void>> {
  await ensureBuilt();
  const home = mkdtempSync(join(tmpdir(), 'template-'));
  try {
    const desktop = await openDesktop({ home });
    if ((await desktop.close({ keepsHome: true })) !== 0) throw new Error(desktop.output());
    const profile = join(desktop.userData, WEB_PROFILE_FOLDER);
    // Every test starts without anything that a page has stored.
    rmSync(join(profile, 'Default', 'Storage'), { recursive: true, maxRetries: 5 });
    // On Windows, desktops with the same key would take each other for a second launch.
    rmSync(join(profile, 'instance-key'), { force: true });
    process.env.KIVOSTRELL_TEST_PROFILE = profile;
  } catch (error) {
    // A throw would cancel the whole run. If the desktop is broken, its tests will say how.
    console.warn('No profile template; each desktop will set up its own profile.', error);
  }
  return () => rm(home, { recursive: true, force: true });
}
