import { isRecord } from '../records.ts';
import { checkBinaries, checkRuntimes } from './binaries.ts';
import {
  checkEntries,
  checkEntryPath,
  checkIcon,
  checkOptionalText,
  checkRequiredText,
  checkSchemaVersion,
  checkTextList,
} from './identity.ts';
import { ManifestValidationError, refuse } from './problem.ts';
import { checkEnvironment, checkProcessLifecycle } from './processes.ts';
import { checkExternalRoots, checkListenPorts, checkWebviewConfig } from './reach.ts';
import { checkSharedLibs } from './shared-libs.ts';
import { checkSharing } from './sharing.ts';
import type { KivoManifestV2 } from './types.ts';

type Manifest = Record<string, unknown>;

/** One check per field, in the order in which errors are reported. */
const fieldChecks: readonly ((manifest: Manifest) => void)[] = [
  checkSchemaVersion,
  (manifest) => checkRequiredText(manifest, 'id'),
  (manifest) => checkRequiredText(manifest, 'version'),
  (manifest) => checkRequiredText(manifest, 'name'),
  (manifest) => checkOptionalText(manifest, 'description'),
  (manifest) => checkOptionalText(manifest, 'default_locale'),
  (manifest) => checkOptionalText(manifest, 'color'),
  checkEntryPath,
  checkIcon,
  (manifest) => checkTextList(manifest, 'capabilities'),
  (manifest) => checkTextList(manifest, 'network_allow'),
  checkListenPorts,
  (manifest) => checkExternalRoots(manifest, capabilitiesOf(manifest)),
  (manifest) => checkWebviewConfig(manifest, capabilitiesOf(manifest)),
  checkSharing,
  checkSharedLibs,
  checkEntries,
  checkRuntimes,
  (manifest) =>
    checkBinaries(manifest, {
      capabilities: capabilitiesOf(manifest),
      runtimeKinds: membersOf(manifest.runtimes, 'kind'),
      entryPaths: membersOf(manifest.entries, 'path'),
    }),
  checkEnvironment,
  (manifest) => checkProcessLifecycle(manifest, capabilitiesOf(manifest)),
];

/** Throws a `ManifestValidationError` for the first error. */
export function validateManifestV2(manifest: unknown): asserts manifest is KivoManifestV2 {
  if (!isRecord(manifest)) refuse('manifest must be a JSON object');
  for (const check of fieldChecks) check(manifest);
}

/** The first error of every field, for users who fix a manifest by hand. */
export function findManifestProblems(manifest: unknown): string[] {
  if (!isRecord(manifest)) return ['manifest must be a JSON object'];
  return fieldChecks.flatMap((check) => {
    try {
      check(manifest);
      return [];
    } catch (error) {
      if (error instanceof ManifestValidationError) return [error.message];
      throw error;
    }
  });
}

// Lenient, like the function below: a malformed list is reported by its own field's check.
function capabilitiesOf({ capabilities }: Manifest): string[] {
  return Array.isArray(capabilities) ? capabilities : [];
}

function membersOf(list: unknown, member: string): Set<unknown> {
  return new Set((Array.isArray(list) ? list : []).map((item) => item?.[member]));
}
