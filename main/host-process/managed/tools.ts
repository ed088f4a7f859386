// Native tools that apps share, one per name, version and platform.
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { z } from 'zod';
import { withFolderLock } from '../../app-home/container-lock.ts';
import { executableName, hostBinariesRoot, safeName } from './folders.ts';
import { type InstallWording, installArtifact, removeStaleStaging } from './install-artifact.ts';
import { InstallError } from './install-error.ts';
import { fetchToolIndex } from './published-index.ts';
import {
  moveReference,
  removeIfUnused,
  schemaVersion,
  updateRegistryFile,
} from './registry-file.ts';
import { pickTool } from './versions.ts';

const schemaName = 'kivostrell.host-binaries.registry.v1';
const entrySchema = z.looseObject({
  tool: z.string(),
  version: z.string(),
  path: z.string(),
  platform: z.string(),
  arch: z.string(),
  refs: z.array(z.string()),
  gc_eligible_at: z.string().optional(),
});
const schema = z.looseObject({ schema: schemaVersion(schemaName), tools: z.array(entrySchema) });
type Registry = z.output<typeof schema>;
type ToolKey = Record<'tool' | 'version' | 'platform' | 'arch', string>;

interface WantedTool {
  tool: string;
  /** A range. */
  version?: string | undefined;
}

const tag = '[tool-fetcher]';
const wording: InstallWording = {
  tag,
  archive: 'archive',
  traversal: 'parent traversal',
  refusal: '',
};
const { platform, arch } = process;
const toolsRoot = () => join(hostBinariesRoot(), 'tools');
const keyParts = (key: ToolKey) => [key.tool, key.version, key.platform, key.arch];
const keyOf = (key: ToolKey) => keyParts(key).join(':');
const toolDir = (key: ToolKey) => join(toolsRoot(), safeName(keyParts(key).join('-')));

/** The executable of the best installed version, if any. Records that the app uses it. */
export function useTool(appId: string, { tool, version: range }: WantedTool) {
  return updateTools(({ tools }) => {
    const usable = tools.filter(
      (entry) =>
        entry.tool === tool &&
        entry.platform === platform &&
        entry.arch === arch &&
        existsSync(entry.path),
    );
    const best = pickTool(usable, range);
    // An app may declare several versions of one tool, so the others keep their reference.
    if (best) moveReference([best], appId, best);
    return best?.path;
  });
}

/** Downloads the best published version, unless an earlier request has brought one that fits. */
export function installTool(appId: string, wanted: WantedTool, signal?: AbortSignal) {
  const { tool, version: range = '*' } = wanted;
  return withFolderLock(join(toolsRoot(), safeName(tool)), async () => {
    if (await useTool(appId, wanted)) return;
    const versions = (await fetchToolIndex(signal)).filter((entry) => entry.tool === tool);
    const published = pickTool(versions, range);
    if (!published) {
      const message = `No published tool matches ${tool}@${range} for ${platform}-${arch}.`;
      throw new InstallError('NO_PUBLISHED_TOOL', message);
    }
    const { version, url, sha256, archiveType, executablePath } = published;
    const key = { tool, version, platform, arch };
    const executable = executablePath ?? executableName(tool);
    const isArchive = archiveType === 'tar.gz';
    const name = `${tool}@${version}`;
    const artifact = { name, url, sha256, executable, isArchive, wording };
    await installArtifact(artifact, toolDir(key), { signal });
    const path = join(toolDir(key), executable);
    const installedAt = new Date().toISOString();
    await updateTools((registry) => {
      const others = registry.tools.filter((entry) => keyOf(entry) !== keyOf(key));
      const entry = { ...key, path, sha256, sourceUrl: url, installedAt, refs: [appId] };
      registry.tools = [...others, entry].sort((a, b) => keyOf(a).localeCompare(keyOf(b)));
    });
  });
}

export const releaseTools = (appId: string) =>
  updateTools(({ tools }) => moveReference(tools, appId));

export async function removeUnusedTools(): Promise<void> {
  await removeStaleStaging(toolsRoot());
  await updateTools(async (registry) => {
    const removals = registry.tools.map((entry) => removeIfUnused(entry, toolDir(entry), tag));
    const isRemoved = await Promise.all(removals);
    registry.tools = registry.tools.filter((_, index) => !isRemoved[index]);
  });
}

function updateTools<T>(change: (registry: Registry) => T | Promise<T>): Promise<T> {
  const file = join(hostBinariesRoot(), 'tool_registry.json');
  const empty: Registry = { schema: schemaName, tools: [] };
  const format = { schema, empty, tag, title: 'Managed tool registry' };
  return updateRegistryFile(file, format, async (registry) => {
    const result = await change(registry);
    for (const entry of registry.tools) entry.refCount = entry.refs.length;
    return result;
  });
}
