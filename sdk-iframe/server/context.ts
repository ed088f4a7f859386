import { randomBytes } from 'node:crypto';
import { AnthropicProxy } from '../model-proxy/anthropic-proxy.ts';
import { AuthoringPlanStore } from '../plans/plan-store.ts';
import { LedgerStore } from '../runs/ledger-store.ts';
import { RunRegistry } from '../runs/run-registry.ts';
import { AuthoringRunStore } from '../runs/run-store.ts';
import { RunStreams } from '../runs/run-streams.ts';
import { SdkSessions } from '../sessions/sdk-sessions.ts';
import type { ServerConfig } from './config.ts';
import { InstalledApps } from './installed-apps.ts';

/** What every group of routes gets. There is one per server process. */
export interface ServerContext {
  config: ServerConfig;
  /** The port on which the server really listens; set before the first request. */
  port: number;
  /** Leaves this process only through the port file, so no child inherits it. */
  token: string;
  /** Aborted when the server shuts down: for work that has no run controller. */
  shutdown: AbortController;
  runStore: AuthoringRunStore;
  sessions: SdkSessions;
  streams: RunStreams;
  registry: RunRegistry;
  ledgers: LedgerStore;
  plans: AuthoringPlanStore;
  installedApps: InstalledApps;
  proxy: AnthropicProxy;
}

export function createServerContext(config: ServerConfig): ServerContext {
  const runStore = new AuthoringRunStore(config.runStoreRoot);
  const context: ServerContext = {
    config,
    port: config.port,
    token: randomBytes(32).toString('hex'),
    shutdown: new AbortController(),
    runStore,
    sessions: new SdkSessions(runStore, config),
    streams: new RunStreams(runStore),
    registry: new RunRegistry(),
    ledgers: new LedgerStore(config.ledgerRoot),
    plans: new AuthoringPlanStore({ root: config.planRoot }),
    installedApps: new InstalledApps(config),
    proxy: new AnthropicProxy({
      getPort: () => context.port,
      updateSdkSessionMeta: (appId, patch) => context.sessions.updateSdkSessionMeta(appId, patch),
    }),
  };
  return context;
}
