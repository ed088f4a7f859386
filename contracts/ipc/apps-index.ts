// What is installed: the scan of the app folders, the registry of installed packages, and lineage.
import type { PackageTool } from '../install/records.ts';
import type { Failure } from './index.ts';
import type { IpcEnvelope } from './mcp-envelope.ts';
import { call, on } from './rows.ts';

type JsonRecord = Record<string, unknown>;

/** What the user asked for: at first (`seed`) and most recently (`current`). */
export interface AppPrompt extends JsonRecord {
  seed: { goal: string } & JsonRecord;
  current: { goal: string } & JsonRecord;
}

/** One installed app, as read from the copy that is shown. It holds no page text. */
export interface ScannedAppEntry {
  /** The name of the app's container. */
  appId: string;
  package: {
    manifest: { id: string } & JsonRecord;
    prompt: AppPrompt;
    setup?: JsonRecord;
    session?: JsonRecord;
    devlog?: JsonRecord;
    meta?: JsonRecord;
    lifecycle?: JsonRecord;
  };
  status: 'active';
  installedAt: string;
  updatedAt: string;
}

export type ProcessState = 'running' | 'frozen' | 'dead' | 'not_spawned';

/** An installed package with the tools that it exports. */
export interface ShadowRegistryEntry {
  app_id: string;
  app_version: string;
  name: string;
  description: string;
  runtime_version: string;
  registry_rev: number;
  /** The state of the app's MCP server. */
  process_state: ProcessState;
  /** The copy that the package was placed in. */
  install_dir: string;
  tools: PackageTool[];
}

export interface ToolChange {
  kind: 'added' | 'removed' | 'updated';
  tool_name: string;
}

export interface AppsListResponse extends IpcEnvelope {
  channel: 'apps:list:response';
  apps: Omit<ShadowRegistryEntry, 'runtime_version' | 'install_dir' | 'tools'>[];
}

export interface AppsGetToolsResponse extends IpcEnvelope {
  channel: 'apps:get_tools:response';
  app_id: string;
  registry_rev: number;
  tools: PackageTool[];
}

export interface AppInstalledEvent extends IpcEnvelope {
  channel: 'app:installed';
  app_id: string;
  app_version: string;
  name: string;
  description: string;
  /** The folder of the installed copy. */
  entry_point: string;
  registry_rev: number;
  tool_names: string[];
}

export interface AppUninstalledEvent extends IpcEnvelope {
  channel: 'app:uninstalled';
  app_id: string;
}

export interface AppToolsChangedEvent extends IpcEnvelope {
  channel: 'app:tools_changed';
  app_id: string;
  app_version: string;
  new_registry_rev: number;
  changed: ToolChange[];
}

export interface AppsIndexCalls {
  /** A fresh scan, sorted by app id. */
  'apps-index:list': () => ScannedAppEntry[];
  /** Finds the app by its container's name or its manifest's id. */
  'kivoagent:refresh-app-from-disk': (
    appId: string,
  ) => { ok: true; entry: ScannedAppEntry } | Failure;
  'mcp:apps:list': () => AppsListResponse;
  'mcp:apps:get_tools': (request: {
    app_id: string;
  }) => AppsGetToolsResponse | { error: 'E_APP_NOT_FOUND' };
  'mcp:apps:get': (request: { app_id: string }) => ShadowRegistryEntry | null;
}

export interface AppsIndexPushes {
  /** Only for an app's first install, not for an upgrade. */
  'mcp:event:app:installed': AppInstalledEvent;
  'mcp:event:app:uninstalled': AppUninstalledEvent;
  'mcp:event:app:tools_changed': AppToolsChangedEvent;
  /** Its manifest has changed, but nothing that its page depends on. */
  'apps-index:app-changed': { appId: string };
}

declare module './index.ts' {
  interface Calls extends AppsIndexCalls {}
  interface Pushes extends AppsIndexPushes {}
}

export const appsIndexApi = {
  appsIndexList: call('apps-index:list'),
  kivoagentRefreshAppFromDisk: call('kivoagent:refresh-app-from-disk'),
  onMcpAppInstalled: on('mcp:event:app:installed'),
  onAppChanged: on('apps-index:app-changed'),
};
