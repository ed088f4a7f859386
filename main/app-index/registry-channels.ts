// Serves the shadow registry to pages, and broadcasts its changes to every window.
import type {
  AppInstalledEvent,
  AppsGetToolsResponse,
  AppsListResponse,
  AppToolsChangedEvent,
  AppUninstalledEvent,
} from '../../contracts/ipc/apps-index.ts';
import { makeEnvelope } from '../../contracts/ipc/mcp-envelope.ts';
import { getDesktop } from '../core/desktop.ts';
import { handleFrom } from '../ipc/registry.ts';
import {
  getShadowEntry,
  listShadowEntries,
  resolveRegisteredId,
  type ShadowEvent,
} from './shadow-registry.ts';

export function initShadowRegistryIPC(): void {
  const pages = ['shell', 'app'] as const;
  handleFrom('mcp:apps:list', pages, listApps);
  handleFrom('mcp:apps:get_tools', pages, (_caller, request) =>
    getAppTools(resolveRegisteredId(String(request?.app_id))),
  );
  handleFrom('mcp:apps:get', pages, (_caller, request) => getShadowEntry(request?.app_id) ?? null);
}

export function listApps(): AppsListResponse {
  const apps = listShadowEntries().map(
    ({ runtime_version: _runtime, install_dir: _folder, tools: _tools, ...app }) => app,
  );
  return { ...makeEnvelope(), channel: 'apps:list:response', apps };
}

function getAppTools(appId: string): AppsGetToolsResponse | { error: 'E_APP_NOT_FOUND' } {
  const entry = getShadowEntry(appId);
  if (!entry) return { error: 'E_APP_NOT_FOUND' };
  const { app_id, registry_rev, tools } = entry;
  return { ...makeEnvelope(), channel: 'apps:get_tools:response', app_id, registry_rev, tools };
}

export function broadcastRegistryEvent(event: ShadowEvent): void {
  const message = toRegistryMessage(event);
  if (!message) return;
  for (const { page } of getDesktop().windows) {
    if (!page.isDestroyed) page.send(`mcp:event:${message.channel}`, message);
  }
}

export function toRegistryMessage(
  event: ShadowEvent,
): AppInstalledEvent | AppUninstalledEvent | AppToolsChangedEvent | undefined {
  switch (event.kind) {
    case 'installed': {
      const { app_id, app_version, name, description, registry_rev } = event.entry;
      return {
        ...makeEnvelope(),
        channel: 'app:installed',
        app_id,
        app_version,
        name,
        description,
        entry_point: event.entry.install_dir,
        registry_rev,
        tool_names: event.entry.tools.map((tool) => tool.tool_name),
      };
    }
    case 'uninstalled':
      return { ...makeEnvelope(), channel: 'app:uninstalled', app_id: event.app_id };
    case 'tools_changed':
      return {
        ...makeEnvelope(),
        channel: 'app:tools_changed',
        app_id: event.entry.app_id,
        app_version: event.entry.app_version,
        new_registry_rev: event.entry.registry_rev,
        changed: event.diff,
      };
    case 'state_changed':
      return undefined;
  }
}
