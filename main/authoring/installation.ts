// Where the authoring server's programs and folders are for this desktop.
import { join, resolve } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { SdkIframeServerIdentity } from '../../contracts/authoring/server-routes.ts';
import { DISCOVERY_FILENAME } from '../../contracts/cli-bridge/discovery.ts';

export const SERVER_ENTRY_NAME = 'server.mjs';

const programRoot = fileURLToPath(new URL('../..', import.meta.url));

/** An override in the environment wins. All paths are absolute, since the server has its own cwd. */
export function getExpectedIdentity(
  userData: string,
  env: NodeJS.ProcessEnv,
): SdkIframeServerIdentity {
  const path = (override: string | undefined, ...parts: string[]) =>
    resolve(override || join(...parts));
  const kivostrellRoot = path(env.KIVOSTRELL_ROOT, programRoot);
  const serverDir = path(env.KIVO_SDK_SERVER_DIR, programRoot, 'sdk-iframe');
  return {
    discoveryPath: path(env.KIVOSTRELL_DISCOVERY_PATH, userData, DISCOVERY_FILENAME),
    appDataRoot: path(env.KIVOSTRELL_APP_DATA_ROOT || env.KIVOSTRELL_APPS_ROOT, userData, 'apps'),
    stagingRoot: path(env.KIVOSTRELL_STAGING_ROOT, userData, 'staging'),
    kivostrellRoot,
    kivostrellCli: path(env.KIVOSTRELL_CLI, kivostrellRoot, 'packages/kivostrell-cli/cli.mjs'),
    serverDir,
    requireBase: env.KIVO_SDK_REQUIRE_BASE || join(serverDir, SERVER_ENTRY_NAME),
  };
}

/** Undefined lets the system choose the port. */
export function readExplicitSdkPort(text: string | undefined): number | undefined {
  if (!text) return undefined;
  const port = Number(text);
  if (/^\d+$/.test(text) && port >= 1024 && port <= 65_535) return port;
  throw new Error(`invalid KIVO_SDK_IFRAME_PORT: ${text} (expected 1024 to 65535)`);
}
