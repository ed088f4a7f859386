// Node only. Presents an app folder in one shape, whichever manifest format it has.
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { withCleanNames } from '../manifest/clean-names.ts';
import type { KivoManifestV2 } from '../manifest/types.ts';
import { isRecord, isText, parseRecord, recordsOf } from '../records.ts';
import { normalizeV2IdToV1AppId } from './app-id.ts';
import type { ServerConfig } from './server-config.ts';

type JsonRecord = Record<string, unknown>;

/** The files that can describe an app, in reading order. */
export const RUNTIME_MANIFEST_FILENAMES = ['manifest.json', 'manifest.v2.json', 'kivo.json'];

/** Manifests are returned as they are on disk, without validation. */
type AppDirShape =
  | { kind: 'v2-native'; v2Manifest: KivoManifestV2 }
  | { kind: 'v1-translated'; v1Manifest: JsonRecord; v2Manifest: KivoManifestV2 }
  | { kind: 'v1-native'; v1Manifest: JsonRecord };

/** Undefined when `manifest.json` is missing, malformed or of no known format. */
function detectAppDirShape(folder: string): AppDirShape | undefined {
  const manifest = readJsonRecord(folder, 'manifest.json');
  if (isV2Manifest(manifest)) return { kind: 'v2-native', v2Manifest: manifest };
  if (manifest?.format_version !== 1) return undefined;
  const v2Manifest = readJsonRecord(folder, 'manifest.v2.json');
  return isV2Manifest(v2Manifest)
    ? { kind: 'v1-translated', v1Manifest: manifest, v2Manifest }
    : { kind: 'v1-native', v1Manifest: manifest };
}

export function readAppV2Manifest(folder: string): KivoManifestV2 | undefined {
  const found = ['manifest.json', 'manifest.v2.json']
    .values()
    .map((name) => readJsonRecord(folder, name));
  return found.find(isV2Manifest);
}

/**
 * The v2 manifest for display. Unlike `readAppV2Manifest` it keeps the icon and colour of a
 * translated manifest, and rebuilds the v2 form if its backup is gone.
 */
export function readV2Manifest(folder: string): JsonRecord | undefined {
  const stored = readJsonRecord(folder, 'manifest.json') ?? {};
  if (isV2Manifest(stored)) return stored;
  const manifest = readAppV2Manifest(folder) ?? rebuildV2Manifest(stored);
  const { icon_svg, color } = stored;
  return (
    manifest && {
      ...(typeof icon_svg === 'string' && { icon_svg }),
      ...(typeof color === 'string' && { color }),
      ...manifest,
    }
  );
}

function rebuildV2Manifest(v1: JsonRecord): JsonRecord | undefined {
  const id = [v1.app_id, v1.v2_id].find(isText);
  if (v1.format_version !== 1 || v1.translated_from_schema_version !== 2 || !id) return undefined;
  return {
    schema_version: 2,
    id,
    version: v1.version ?? v1.app_version ?? '0.0.0',
    name: v1.name ?? id,
    description: v1.description ?? '',
    entry: v1.entry_html ?? 'index.html',
    capabilities: v1.v2_permissions ?? [],
  };
}

/** The legacy `kivo.json`: a bare manifest, or one wrapped together with `meta` and `lifecycle`. */
export function readKivoJson(
  folder: string,
): { manifest: JsonRecord; meta?: JsonRecord; lifecycle?: JsonRecord } | undefined {
  const stored = readJsonRecord(folder, 'kivo.json');
  if (!stored) return undefined;
  const { manifest, meta, lifecycle } = stored;
  if (!isRecord(manifest)) return { manifest: stored };
  return { manifest, ...(isRecord(meta) && { meta }), ...(isRecord(lifecycle) && { lifecycle }) };
}

/** The first version that one of the folder's manifests states. A bare `kivo.json` states none. */
export function readAppVersion(folder: string): string | undefined {
  for (const name of RUNTIME_MANIFEST_FILENAMES) {
    const stored = readJsonRecord(folder, name);
    const manifest = name === 'kivo.json' ? stored?.manifest : stored;
    if (isRecord(manifest) && typeof manifest.version === 'string') return manifest.version;
  }
  return undefined;
}

/** The manifest in the v1 shape, with the install id as `app_id`. */
export function readNormalizedManifest(folder: string): JsonRecord | undefined {
  const shape = detectAppDirShape(folder);
  if (shape?.kind !== 'v2-native') return shape?.v1Manifest;
  const manifest = shape.v2Manifest;
  return {
    ...manifest,
    format_version: 1,
    translated_from_schema_version: 2,
    app_id: isText(manifest.id) ? normalizeV2IdToV1AppId(manifest.id) : '',
    v2_id: manifest.id,
    app_version: manifest.version,
    entry_html: manifest.entry,
    capabilities: [],
    v2_permissions: manifest.capabilities ?? [],
  };
}

/** `handlers.json`, else one tool per export of the manifest. Throws if the file is malformed. */
export function readNormalizedHandlers(folder: string): JsonRecord | undefined {
  const text = readText(folder, 'handlers.json');
  if (text !== undefined) {
    const handlers: unknown = JSON.parse(text);
    if (!isRecord(handlers)) throw new Error('handlers.json must be an object');
    return handlers;
  }
  const manifest = readAppV2Manifest(folder);
  if (!manifest) return undefined;
  const tools = recordsOf(manifest.exports).map((tool) => ({
    tool_name: tool.name,
    description: tool.mcp_instruction ?? tool.description,
    input_schema: tool.input_schema ?? tool.inputSchema,
  }));
  return { format_version: 2, tools };
}

export function readNormalizedServerConfig(folder: string): ServerConfig | undefined {
  const config = readJsonRecord(folder, 'server-config.json');
  if (config) return config as unknown as ServerConfig;
  const manifest = readAppV2Manifest(folder);
  return (
    manifest && { format_version: 1, server_name: manifest.id, server_version: manifest.version }
  );
}

/**
 * A JSON object file of the folder; undefined when it is missing or malformed. Throws on I/O errors. A
 * manifest comes with clean names.
 */
export function readJsonRecord(folder: string, name: string): JsonRecord | undefined {
  const record = parseRecord(readText(folder, name) ?? '');
  if (!record || !RUNTIME_MANIFEST_FILENAMES.includes(name)) return record;
  // A `kivo.json` may wrap its manifest.
  const { manifest } = record;
  return {
    ...withCleanNames(record),
    ...(isRecord(manifest) && { manifest: withCleanNames(manifest) }),
  };
}

function readText(folder: string, name: string): string | undefined {
  try {
    return readFileSync(join(folder, name), 'utf8').replace(/^\uFEFF/, '');
  } catch (error) {
    const { code = '' } = error as NodeJS.ErrnoException;
    if (['ENOENT', 'ENOTDIR', 'EISDIR'].includes(code)) return undefined;
    throw error;
  }
}

function isV2Manifest(value: JsonRecord | undefined): value is KivoManifestV2 {
  return value?.schema_version === 2;
}
