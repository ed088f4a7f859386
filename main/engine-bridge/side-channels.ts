// Two notices to the shell, beside the engine's event stream.
import type { EngineOptions, HostProvider } from '@kivostrell/kivoagent';
import type {
  DesktopProviderBootstrap,
  KivoAgentAppInstalledEvent,
} from '../../contracts/ipc/engine.ts';
import { pushToShell } from '../ipc/push.ts';

const providerKeys = ['browser', 'exec', 'appHealth', 'appProbe', 'appData', 'debug'] as const;

type Providers = Partial<Record<`${(typeof providerKeys)[number]}Provider`, HostProvider>>;

let bootstrap: DesktopProviderBootstrap = {};

/** Declares the host providers that a new engine was given. */
export function emitKivoAgentBootstrap(options: EngineOptions & Providers): void {
  const payload: DesktopProviderBootstrap = {};
  for (const key of providerKeys) {
    const provider = options[`${key}Provider`];
    if (!provider) continue;
    payload[key] = { version: provider.version ?? 1, capabilities: provider.capabilities ?? [] };
  }
  bootstrap = payload;
  repeatKivoAgentBootstrap();
}

export const repeatKivoAgentBootstrap = () => pushToShell('kivoagent:bootstrap', bootstrap);

/** The shell then reads that one app from disk again. */
export function emitKivoAgentAppInstalled(event: KivoAgentAppInstalledEvent): void {
  const { appId, appRev, contentHash } = event;
  console.log(
    `[kivoagent-app-installed] emit appId=${appId} rev=${appRev} hash=${contentHash.slice(0, 12)}`,
  );
  pushToShell('kivoagent:app-installed', event);
}
