// The server's settings, read once from the environment that the launcher sets.
import { homedir } from 'node:os';
import { dirname, join, resolve } from 'node:path';
import { fileURLToPath } from 'node:url';
import { getServerFolders } from '../../contracts/authoring/server-folders.ts';
import type {
  AgentKind,
  SdkIframeServerIdentity,
} from '../../contracts/authoring/server-routes.ts';
import { findDiscoveryFile } from '../../contracts/cli-bridge/discovery.ts';

export interface ServerConfig extends SdkIframeServerIdentity {
  /** 0 lets the system choose. */
  port: number;
  portFile: string;
  /** Every request must name an app id, and none may name a working folder. */
  isStrictAppId: boolean;
  defaultPermissionMode: string | undefined;
  agent: AgentKind;
  /** Holds the workspace of each app. */
  draftsRoot: string;
  runStoreRoot: string;
  /** For delivery ledgers. Token usage goes to `KIVOSTRELL_LEDGER_DIR`. */
  ledgerRoot: string;
  planRoot: string;
  hostBinariesRoot: string;
  chatPageDir: string;
  sharedLibraryDir: string;
  /** A create or edit run is stopped after this long. */
  runTimeoutMs: number;
}

const entryScript = new URL('../server.mjs', import.meta.url);

export function readServerConfig(env: NodeJS.ProcessEnv): ServerConfig {
  const serverDir = dirname(fileURLToPath(entryScript));
  const kivostrellRoot = env.KIVOSTRELL_ROOT || dirname(serverDir);
  const appDataRoot = resolve(env.KIVOSTRELL_APP_DATA_ROOT || getDefaultAppDataRoot(env));
  // Servers of several user-data folders can run side by side, so each keeps its state there.
  const userData = env.KIVOSTRELL_USER_DATA_DIR || dirname(appDataRoot);
  const port = Number(env.PORT || 3000);
  return {
    discoveryPath: findDiscoveryFile(env),
    appDataRoot,
    ...getServerFolders(userData, env),
    kivostrellRoot,
    kivostrellCli: env.KIVOSTRELL_CLI || join(kivostrellRoot, 'packages/kivostrell-cli/cli.mjs'),
    serverDir,
    requireBase: env.KIVO_SDK_REQUIRE_BASE || entryScript.href,
    port,
    portFile:
      env.KIVOSTRELL_SDK_PORT_FILE ||
      join(homedir(), '.kivostrell', 'sdk-iframe', `port-${port}.json`),
    isStrictAppId: env.STRICT_APP_ID === '1',
    defaultPermissionMode: env.SDK_PERMISSION_MODE,
    agent: env.KIVO_AGENT === 'outside' ? 'outside' : 'own',
    hostBinariesRoot:
      env.KIVOSTRELL_HOST_BINARIES_ROOT || join(dirname(appDataRoot), 'host-binaries'),
    chatPageDir: join(dirname(serverDir), 'build', 'chat-page'),
    sharedLibraryDir: join(dirname(serverDir), 'build', 'shared-libs'),
    runTimeoutMs: Number(env.KIVOSTRELL_AUTHORING_RUN_TIMEOUT_MS) || 60 * 60_000,
  };
}

function getDefaultAppDataRoot(env: NodeJS.ProcessEnv): string {
  const home = homedir();
  const folders: Partial<Record<NodeJS.Platform, string>> = {
    win32: env.APPDATA || join(home, 'AppData', 'Roaming'),
    darwin: join(home, 'Library', 'Application Support'),
  };
  const folder = folders[process.platform] ?? (env.XDG_DATA_HOME || join(home, '.local', 'share'));
  return join(folder, 'KivoStrell', 'apps');
}
