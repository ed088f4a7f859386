// What an installed app's files say about its tools: where they run, and what they may do.
import { readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import {
  type McpManifestLite,
  readMcpManifestLite,
  toolsOf,
} from '../../contracts/mcp-export/declaration-lite.ts';
import type { ToolKind } from '../../contracts/mcp-export/provider.ts';
import { resolveAppDir } from '../app-home/app-paths.ts';
import { APP_MCP_SIDECAR } from '../install/app-mcp.ts';

export const serverEntryNames = ['entry.js', 'entry.mjs', 'server.js'];

export interface ServerEntry {
  folder: string;
  script: string;
  /** Changes when the script is edited or replaced. */
  stamp: string;
}

/** Undefined for an app that ships no server: its tools run in its page. */
export function findServerEntry(folder: string): ServerEntry | undefined {
  for (const name of serverEntryNames) {
    const script = join(folder, name);
    const stats = statSync(script, { throwIfNoEntry: false });
    if (stats?.isFile()) return { folder, script, stamp: `${name}:${stats.ino}:${stats.mtimeMs}` };
  }
  return undefined;
}

/** The providers that the copy's install declared. */
export function readProviders(folder: string): Required<McpManifestLite> {
  try {
    const text = readFileSync(join(folder, APP_MCP_SIDECAR), 'utf8');
    return readMcpManifestLite({ mcp: JSON.parse(text).mcp });
  } catch {
    return { internalProvides: [], publicProvides: [] };
  }
}

/**
 * Returns a lookup by tool name. A tool that doesn't say that it only reads may write. Either copy
 * may answer a call, and after an update the branch can be the older one: both have to say so.
 */
export function readToolKinds(appId: string): (toolName: string) => ToolKind {
  const copies = (['branch', 'main'] as const).map((mode) => {
    const { internalProvides, publicProvides } = readProviders(resolveAppDir(appId, mode));
    return toolsOf([...internalProvides, ...publicProvides]);
  });
  return (toolName) => {
    const declared = copies.flatMap((tools) => tools.find(({ name }) => name === toolName) ?? []);
    const kinds = declared.map(({ kind = 'write' }) => kind);
    return kinds.find((kind) => kind !== 'read') ?? kinds[0] ?? 'write';
  };
}
