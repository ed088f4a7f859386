// Connects the shell's code to the main process's real channels inside one test process. Messages
// are copied as they would be in transit.
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { BridgeWorld } from '@kivostrell/desktop-runtime/interface';
import { vi } from 'vitest';
import { type DesktopApi, desktopApiTable } from '../contracts/ipc/desktop-api.ts';
import {
  getFeedbackServiceUrl,
  getOfficialOrigin,
  getReleasesBase,
} from '../main/core/service-addresses.ts';
import { registerKivoAgentIPC } from '../main/engine-bridge/engine-ipc.ts';
import { dispatchCall, dispatchSend } from '../main/ipc/registry.ts';
import { registerProtocolProbeIPC } from '../main/model-route/protocol-probe.ts';
import { registerProtocolProxyIPC } from '../main/model-route/protocol-proxy.ts';
import { registerSecretIPC } from '../main/secrets/secret-channels.ts';
import { installShellBridge } from '../main/shell-window/shell-bridge.ts';
import { shellFrame } from './shell-caller.ts';

let isRegistered = false;

/** Call after redirecting the folders: the engine runs crash recovery when it is registered. */
function registerChannels(): void {
  if (isRegistered) return;
  isRegistered = true;
  registerSecretIPC();
  registerProtocolProbeIPC();
  registerProtocolProxyIPC();
  registerKivoAgentIPC();
}

export interface ShellApi {
  /** The page's local storage. */
  storage: Map<string, string>;
  /** Its members may be replaced, to make one fail. */
  api: { -readonly [Member in keyof DesktopApi]: DesktopApi[Member] };
  /** Holds the home and the user-data folder. */
  folder: string;
  close(): void;
}

export function openShellApi(): ShellApi {
  const folder = mkdtempSync(join(tmpdir(), 'shell-'));
  vi.stubEnv('HOME', folder);
  vi.stubEnv('USERPROFILE', folder);
  vi.stubEnv('KIVOSTRELL_USER_DATA_DIR', join(folder, 'user-data'));
  const storage = new Map<string, string>();
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => storage.get(key) ?? null,
    setItem: (key: string, value: string) => void storage.set(key, String(value)),
    removeItem: (key: string) => void storage.delete(key),
  });
  registerChannels();
  const api = buildApi();
  vi.stubGlobal('desktopAPI', api);
  return {
    storage,
    api,
    folder,
    close() {
      vi.unstubAllEnvs();
      vi.unstubAllGlobals();
      rmSync(folder, { recursive: true, force: true });
    },
  };
}

function buildApi(): ShellApi['api'] {
  const exposed: Record<string, unknown> = {};
  const caller = shellFrame();
  const world: BridgeWorld = {
    address: 'test:shell',
    call: async (channel, ...args) => copy(await dispatchCall(caller, channel, copy(args))),
    send: (channel, ...args) => dispatchSend(caller, channel, copy(args)),
    on: () => () => {},
    dispatch: () => {},
    expose: (names, value) => {
      for (const name of [names].flat()) exposed[name] = value;
    },
  };
  installShellBridge(world, {
    table: desktopApiTable,
    values: {
      platform: process.platform,
      mainChatIframePreload: false,
      feedbackServiceUrl: getFeedbackServiceUrl(),
      officialOrigin: getOfficialOrigin(),
      hasUpdateFeed: getReleasesBase() !== '',
    },
    instanceId: null,
    addresses: [world.address],
  });
  return exposed.desktopAPI as ShellApi['api'];
}

const copy = <T>(value: T): T => (value === undefined ? value : JSON.parse(JSON.stringify(value)));
