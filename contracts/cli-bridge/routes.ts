// The desktop's local HTTP API: one table for the server, `kivoapp` and the authoring server.
import type { SilentRenderResult } from '../ipc/silent-render.ts';
import type { JourneyResult } from '../journeys/result.ts';
import type { WalkReport } from '../self-test/report.ts';
import type {
  AppInfo,
  AppInfoRequest,
  DebugRecord,
  HealthResponse,
  InstallRequest,
  InstallResponse,
  LeaseFacts,
  LogsRequest,
  LogsResponse,
  PackageFile,
  UpdateResponse,
} from './messages.ts';
import type {
  InteractRequest,
  InteractResponse,
  RuntimeSnapshot,
  RuntimeSnapshotOpts,
} from './runtime.ts';

export const API_VERSION = 'v1';
export const LEASE_HEADER = 'x-kivo-lease';

interface BridgeRoute {
  /** Clients use the first. The input of a GET is its query, any other's its JSON body. */
  methods: readonly ['GET' | 'POST' | 'PUT', ...'GET'[]];
  /** `:id` stands for a URL-encoded app id. */
  path: string;
  /** Answers without the bearer token. */
  isPublic?: true;
}

type Ok<Members = object> = { ok: true } & Members;
type Call<Input, Output> = { input: Input; output: Output };
type Lease = LeaseFacts & { leaseId: string };

export interface BridgeCalls {
  health: Call<undefined, HealthResponse>;
  /** Also answers for an app that isn't installed. */
  appInfo: Call<AppInfoRequest, AppInfo>;
  /** 409 `E_CONFLICT`; like `update`, 409 `E_REV_MISMATCH` and 423 `E_LOCKED`. */
  install: Call<InstallRequest, InstallResponse>;
  update: Call<InstallRequest, UpdateResponse>;
  /** Merges a created app's branch copy into its main copy. Answers when the merge is done. */
  promote: Call<
    { runId?: string; planId?: string | null },
    Ok<{ appId: string; activeMode: 'main' }>
  >;
  logs: Call<LogsRequest, LogsResponse>;
  /** Server-sent events; read them with `followLogs`. */
  logStream: Call<undefined, never>;
  memory: Call<{ maxFiles?: number }, Ok<{ files: string[]; content: Record<string, string> }>>;
  runtimeSnapshot: Call<RuntimeSnapshotOpts, RuntimeSnapshot>;
  /** 408 `E_TIMEOUT`, 503 `E_RUNTIME_UNAVAILABLE`. Failed steps give 200 with `ok: false`. */
  interact: Call<InteractRequest, InteractResponse>;
  /** Evaluates a script in the app's page and awaits its value. 422 `E_SCRIPT` if it throws. */
  probe: Call<{ script: string; timeoutMs?: number }, Ok<{ appId: string; value: unknown }>>;
  /**
   * Uses all of the app's controls, which adds, changes and deletes entries. Takes only the id of a
   * trial. `goal` is what the user asked for.
   */
  selfTest: Call<{ goal?: string | undefined }, Ok<{ report: WalkReport }>>;
  /**
   * Goes the journeys in this text, or those of the app's edited files, in a copy without the user's
   * data. 400 `JOURNEYS_INVALID`. Answers with no results if the app has no journeys.
   */
  journeys: Call<
    { journeys?: string | undefined; newAppRequest?: string | undefined },
    Ok<{ results: JourneyResult[] }>
  >;
  debugCheck: Call<Record<string, unknown>, DebugRecord>;
  debugInspect: Call<Record<string, unknown>, DebugRecord>;
  /** The app's public tools, for MCP clients over HTTP. The first connection waits for the user. */
  mcp: Call<Record<string, unknown>, object | undefined>;
  listLeases: Call<undefined, Ok<{ leases: LeaseFacts[] }>>;
  acquireLease: Call<{ ttlMs?: number; owner?: string }, Ok<{ lease: Lease }>>;
  renewLease: Call<{ leaseId: string; ttlMs?: number }, Ok<{ lease: Lease }>>;
  releaseLease: Call<{ leaseId: string }, Ok>;
  /**
   * Validates a package, mounts its files under a temporary app id and renders it in a hidden page.
   * Nothing is installed. The page routes accept that id until `teardownSandbox`, or for 10 minutes.
   */
  mountSandbox: Call<
    { kivoPackage: PackageFile; timeoutMs?: number },
    Ok<{ probeAppId: string; render: SilentRenderResult }>
  >;
  /** Takes the `probeAppId` as its app id. */
  teardownSandbox: Call<undefined, Ok>;
  /**
   * Opens a copy of the app and of its data in a hidden view, so that a test can't change what the
   * user has. The page routes take `trialId` as an app id until `closeTrial`. What the copy logs is
   * in the app's own logs.
   */
  openTrial: Call<
    {
      /** Only for a new app: its request. The copy may change things at the servers it names. */
      newAppRequest?: string;
    },
    Ok<{
      trialId: string;
      /** Where the copy's page writes its files. */
      artifactDir: string;
    }>
  >;
  /** Takes the `trialId` as its app id. `heldBack` lists what the page tried outside the copy. */
  closeTrial: Call<undefined, Ok<{ heldBack: string[] }>>;
}

export type BridgeRouteName = keyof BridgeCalls;

const app = '/api/v1/apps/:id';

export const bridgeRoutes: Readonly<Record<BridgeRouteName, BridgeRoute>> = {
  health: { methods: ['GET'], path: '/api/v1/health', isPublic: true },
  appInfo: { methods: ['GET'], path: app },
  install: { methods: ['POST'], path: '/api/v1/apps' },
  update: { methods: ['PUT'], path: app },
  promote: { methods: ['POST'], path: `${app}/branch/merge` },
  logs: { methods: ['GET'], path: `${app}/logs` },
  logStream: { methods: ['GET'], path: `${app}/logs/stream` },
  memory: { methods: ['GET'], path: `${app}/memory` },
  runtimeSnapshot: { methods: ['POST', 'GET'], path: `${app}/runtime-snapshot` },
  interact: { methods: ['POST'], path: `${app}/sandbox-interact` },
  probe: { methods: ['POST'], path: `${app}/debug/probe` },
  selfTest: { methods: ['POST'], path: `${app}/self-test` },
  journeys: { methods: ['POST'], path: `${app}/journeys` },
  debugCheck: { methods: ['POST'], path: `${app}/debug/check` },
  debugInspect: { methods: ['POST'], path: `${app}/debug/inspect` },
  mcp: { methods: ['POST', 'GET'], path: `${app}/mcp` },
  listLeases: { methods: ['GET'], path: '/api/v1/leases' },
  acquireLease: { methods: ['POST'], path: `${app}/lease` },
  renewLease: { methods: ['POST'], path: `${app}/lease/renew` },
  releaseLease: { methods: ['POST'], path: `${app}/lease/release` },
  mountSandbox: { methods: ['POST'], path: '/api/v1/workspace-sandbox' },
  teardownSandbox: { methods: ['POST'], path: `${app}/workspace-sandbox/teardown` },
  openTrial: { methods: ['POST'], path: `${app}/trial` },
  closeTrial: { methods: ['POST'], path: `${app}/trial/close` },
};

export function bridgePath(route: BridgeRouteName, appId = ''): string {
  return bridgeRoutes[route].path.replace(':id', encodeURIComponent(appId));
}
