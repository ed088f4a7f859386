import type { PackageTool, StagedPackage } from '../../contracts/install/records.ts';
import { isIntegerWithin } from '../../contracts/manifest/problem.ts';
import { messageOf } from '../../contracts/message-of.ts';
import {
  readKivoJson,
  readNormalizedHandlers,
  readNormalizedManifest,
} from '../../contracts/package/app-dir-reader.ts';
import { isRecord, isText, textOrUndefined } from '../../contracts/records.ts';
import { readLineage } from '../app-index/lineage.ts';
import { InstallFailure } from './failure.ts';

type Manifest = Record<string, unknown>;

export const textOr = (value: unknown, fallback: string) => (isText(value) ? value : fallback);

/** The manifest of a copy in the v1 shape; a legacy app has only its `kivo.json`. */
export function readAnyManifest(folder: string): Manifest | undefined {
  return readNormalizedManifest(folder) ?? readKivoJson(folder)?.manifest;
}

/** Describes a staged package without validating it. */
export function derivePackageFromStaging(stagingDir: string): StagedPackage {
  const manifest = readNormalizedManifest(stagingDir);
  if (!manifest) {
    throw new InstallFailure('E_VALIDATION', 'manifest.json missing or unrecognized format');
  }
  const { app_id } = manifest;
  if (!isText(app_id)) {
    throw new InstallFailure('E_VALIDATION', 'manifest missing app_id / app_version');
  }
  return describePackage(app_id, manifest, stagingDir);
}

export function describePackage(
  appId: string,
  manifest: Manifest,
  stagingDir: string,
): StagedPackage {
  const { variant_id, forked_from } = readLineage(stagingDir);
  return {
    app_id: appId,
    app_version: textOr(manifest.version, textOr(manifest.app_version, '')),
    name: textOr(manifest.name, appId),
    description: textOr(manifest.description, ''),
    runtime_version: textOr(manifest.runtime_version, 'node@20'),
    capabilities: readTools(stagingDir),
    registry_rev: isIntegerWithin(manifest.registry_rev, 1) ? Number(manifest.registry_rev) : 1,
    lineage: readFamily(stagingDir),
    variants: [variant_id, forked_from?.variant_id],
    stagingDir,
  };
}

/** Names the app's family. */
export const readFamily = (folder: string): string | undefined =>
  readLineage(folder).dna_id ?? textOrUndefined(readNormalizedManifest(folder)?.lineage);

function readTools(stagingDir: string): PackageTool[] {
  let tools: unknown;
  try {
    tools = readNormalizedHandlers(stagingDir)?.tools;
  } catch (error) {
    throw new InstallFailure('E_VALIDATION', `handlers.json is unreadable: ${messageOf(error)}`);
  }
  return (Array.isArray(tools) ? tools : []).filter(isRecord).map((tool) => ({
    tool_name: textOr(tool.tool_name, ''),
    description: textOr(tool.description, ''),
    input_schema: isRecord(tool.input_schema) ? tool.input_schema : {},
    version: textOr(tool.version, '1.0.0'),
  }));
}
