// Node only. How a program finds the running desktop: a file with the bridge's port and bearer token.
import { existsSync, readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { messageOf } from '../message-of.ts';

export const DISCOVERY_FILENAME = 'cli-bridge.json';

export interface CliBridgeDiscovery {
  version: 1;
  port: number;
  token: string;
  pid: number;
  apiVersion: string;
  desktopVersion: string;
  engineVersion: string;
}

/** The first candidate that exists, else the most likely one. */
export function findDiscoveryFile(env = process.env): string {
  if (env.KIVOSTRELL_DISCOVERY_PATH) return env.KIVOSTRELL_DISCOVERY_PATH;
  if (env.KIVOSTRELL_USER_DATA_DIR) return join(env.KIVOSTRELL_USER_DATA_DIR, DISCOVERY_FILENAME);
  const candidates = applicationDataFolders(env).map((folder) =>
    join(folder, 'KivoStrell', DISCOVERY_FILENAME),
  );
  return candidates.find((path) => existsSync(path)) ?? (candidates[0] as string);
}

/** Read it for every request: a restarted desktop has a new port and token. */
export function readDiscovery(path = findDiscoveryFile()): CliBridgeDiscovery {
  let discovery: CliBridgeDiscovery | null;
  try {
    discovery = JSON.parse(readFileSync(path, 'utf8'));
  } catch (error) {
    throw new Error(`cli bridge discovery unavailable: ${messageOf(error)}`);
  }
  const { port, token } = discovery ?? {};
  if (!discovery || typeof port !== 'number' || port <= 0 || typeof token !== 'string' || !token) {
    throw new Error('cli bridge discovery missing port/token');
  }
  return discovery;
}

function applicationDataFolders(env: NodeJS.ProcessEnv): string[] {
  const home = homedir();
  if (process.platform === 'darwin') return [join(home, 'Library', 'Application Support')];
  if (process.platform === 'win32') return [env.APPDATA || join(home, 'AppData', 'Roaming')];
  return [
    env.XDG_CONFIG_HOME || join(home, '.config'),
    env.XDG_DATA_HOME || join(home, '.local', 'share'),
  ];
}
