// The installed packages and their tools, in memory: listing them never starts an app's MCP server.
import type { PackageTool } from '../../contracts/install/records.ts';
import type {
  ProcessState,
  ShadowRegistryEntry,
  ToolChange,
} from '../../contracts/ipc/apps-index.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { normalizeV2IdToV1AppId } from '../../contracts/package/app-id.ts';

export type ShadowEvent =
  | { kind: 'installed'; entry: ShadowRegistryEntry }
  | { kind: 'uninstalled'; app_id: string }
  | { kind: 'tools_changed'; entry: ShadowRegistryEntry; diff: ToolChange[] }
  | { kind: 'state_changed'; app_id: string; state: ProcessState };

const entries = new Map<string, ShadowRegistryEntry>();
const listeners = new Set<(event: ShadowEvent) => void>();

export const getShadowEntry = (appId: string) => entries.get(appId);
export const listShadowEntries = () => [...entries.values()];

/** A page knows its app by the manifest's id, which the install may have normalized. */
export const resolveRegisteredId = (id: string) => {
  const installId = normalizeV2IdToV1AppId(id);
  return !entries.has(id) && entries.has(installId) ? installId : id;
};

/** Replacing an entry is announced only if its tools changed. */
export function upsertShadowEntry(entry: ShadowRegistryEntry): void {
  const previous = entries.get(entry.app_id);
  entries.set(entry.app_id, entry);
  const diff = previous && diffTools(previous.tools, entry.tools);
  if (!diff) emit({ kind: 'installed', entry });
  else if (diff.length > 0) emit({ kind: 'tools_changed', entry, diff });
}

export function removeShadowEntry(appId: string): boolean {
  const existed = entries.delete(appId);
  if (existed) emit({ kind: 'uninstalled', app_id: appId });
  return existed;
}

export function setProcessState(appId: string, state: ProcessState): void {
  const entry = entries.get(appId);
  if (!entry || entry.process_state === state) return;
  entry.process_state = state;
  emit({ kind: 'state_changed', app_id: appId, state });
}

/** Listeners run synchronously, after the change. Returns an unsubscribe function. */
export function subscribe(listener: (event: ShadowEvent) => void): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

/** A changed description alone is not a change. */
function diffTools(before: PackageTool[], after: PackageTool[]): ToolChange[] {
  const unmatched = new Map(before.map((tool) => [tool.tool_name, tool]));
  const changes: ToolChange[] = [];
  for (const { tool_name, version, input_schema } of after) {
    const old = unmatched.get(tool_name);
    unmatched.delete(tool_name);
    if (!old) changes.push({ kind: 'added', tool_name });
    else if (
      old.version !== version ||
      JSON.stringify(old.input_schema) !== JSON.stringify(input_schema)
    ) {
      changes.push({ kind: 'updated', tool_name });
    }
  }
  for (const tool_name of unmatched.keys()) changes.push({ kind: 'removed', tool_name });
  return changes;
}

function emit(event: ShadowEvent): void {
  for (const listener of [...listeners]) {
    try {
      listener(event);
    } catch (error) {
      console.warn('[shadow-registry] listener threw:', messageOf(error));
    }
  }
}
