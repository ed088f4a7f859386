// An app's copies also change without an install: the chat's agent writes one, a merge or discard
// replaces one, and the user switches between them.
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { resolveActiveDir } from '../app-home/app-layout.ts';
import { withContainerLock } from '../app-home/container-lock.ts';
import { getShadowEntry } from '../app-index/shadow-registry.ts';
import { syncJobsOfApp } from '../runtime/installed-jobs.ts';
import { getRuntimeJobScheduler } from '../runtime/services.ts';
import { APP_MCP_SIDECAR, declareAppMcp } from './app-mcp.ts';
import { attempt } from './failure.ts';
import { describePackage, readAnyManifest } from './package-record.ts';
import { registerApp } from './registration.ts';

/** Registers the tools and jobs of the copy that counts now. Never throws; true if it has tools. */
export async function refreshAppTools(appId: string): Promise<boolean> {
  let isRegistered = false;
  await attempt(`updating the jobs of ${appId}`, () =>
    withContainerLock(appId, () => syncJobsOfApp(getRuntimeJobScheduler(), appId)),
  );
  await attempt(`registering the tools of ${appId}`, () =>
    withContainerLock(appId, async () => {
      const folder = resolveActiveDir(appId);
      const manifest = readAnyManifest(folder);
      if (!manifest) return;
      const known = getShadowEntry(appId);
      const {
        capabilities: tools,
        lineage,
        variants,
        stagingDir,
        ...app
      } = describePackage(appId, manifest, folder);
      const hadTools = known?.tools.length || existsSync(join(folder, APP_MCP_SIDECAR));
      if (tools.length === 0 && !hadTools) return;
      await declareAppMcp(folder, appId);
      const process_state = known?.process_state ?? 'not_spawned';
      registerApp({ ...app, process_state, install_dir: folder, tools });
      isRegistered = true;
    }),
  );
  return isRegistered;
}
