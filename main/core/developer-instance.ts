// A second, separately identified copy of the desktop that development tooling starts.
import { debuggerFileOf } from '../../contracts/debug/debugger-file.ts';
import type { RuntimeInstancePayload } from '../../contracts/ipc/shell-window.ts';
import { isPackaged } from './packaged.ts';

interface DevInstanceInfo {
  enabled: boolean;
  instanceId: string | null;
  manifestPath: string | null;
  userDataDir: string;
}

const instanceIdPattern = /^[a-z0-9][a-z0-9._-]{1,62}$/;

/** Reads the environment again at each call; throws when a developer instance is half configured. */
export function readDevInstanceInfo(userDataDir: string): DevInstanceInfo {
  const rawId = process.env.KIVOSTRELL_INSTANCE ?? '';
  const rawManifest = process.env.KIVOSTRELL_INSTANCE_MANIFEST ?? '';
  const enabled = process.env.KIVOSTRELL_DEV_INSTANCE === '1' || rawId !== '' || rawManifest !== '';
  if (!enabled) return { enabled, instanceId: null, manifestPath: null, userDataDir };

  const instanceId = rawId.trim();
  if (!instanceIdPattern.test(instanceId)) {
    throw new Error(`invalid KIVOSTRELL_INSTANCE for dev instance: ${rawId}`);
  }
  const manifestPath = rawManifest.trim();
  if (!manifestPath) {
    throw new Error(
      'KIVOSTRELL_INSTANCE_MANIFEST is required when KIVOSTRELL_DEV_INSTANCE is enabled',
    );
  }
  return { enabled, instanceId, manifestPath, userDataDir };
}

/** The debugger controls the whole profile, so only a checkout's developer instance offers it. */
export function readDebugRelay(userDataDir: string): { port: number; file: string } | undefined {
  const rawPort = process.env.KIVO_DEBUG_PORT;
  if (!rawPort || isPackaged()) return undefined;
  const { manifestPath } = readDevInstanceInfo(userDataDir);
  if (!manifestPath) return undefined;
  const port = Number(rawPort);
  if (!Number.isInteger(port) || port < 1 || port > 65_535) {
    throw new Error(`invalid KIVO_DEBUG_PORT for dev instance: ${rawPort}`);
  }
  return { port, file: debuggerFileOf(manifestPath) };
}

export function runtimeInstancePayload(userDataDir: string): RuntimeInstancePayload {
  const info = readDevInstanceInfo(userDataDir);
  return {
    dev_instance: info.enabled,
    instance_id: info.instanceId,
    manifest_path: info.manifestPath,
    user_data_dir: info.userDataDir,
  };
}
