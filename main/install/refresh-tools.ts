// A branch copy also changes without an install: the chat's agent writes it, and a discard resets it.
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { resolveAppDir } from '../app-home/app-paths.ts';
import { withContainerLock } from '../app-home/container-lock.ts';
import { getShadowEntry } from '../app-index/shadow-registry.ts';
import { APP_MCP_SIDECAR, declareAppMcp } from './app-mcp.ts';
import { attempt } from './failure.ts';
import { describePackage, readAnyManifest } from './package-record.ts';
import { registerApp } from './registration.ts';

/** Registers the tools that the branch copy exports now. Never throws; true if it registered. */
export async function refreshAppTools(appId: string): Promise<boolean> {
  let isRegistered = false;
  await attempt(`registering the tools of ${appId}`, () =>
    withContainerLock(appId, async () => {
      const folder = resolveAppDir(appId);
      const manifest = readAnyManifest(folder);
      if (!manifest) return;
      const known = getShadowEntry(appId);
      const {
        capabilities: tools,
        lineage,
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
