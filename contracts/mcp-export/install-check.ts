import { canonicalJson } from '../canonical-json.ts';
import {
  type AppExport,
  CODEGEN_REVISION,
  computeLockHash,
  type ExportingManifest,
  explain,
  fatalIssue,
  GENERATED_PROVIDER_NAME,
  instructionOf,
  type KivoAppMcpProvider,
  listExports,
  listProviders,
  type McpInstallIssue,
  reservedNameIssue,
  type Sha256HexHasher,
  type ToolDecl,
} from './provider.ts';
import { sanitizeToolMetadata } from './tool-metadata.ts';

/** The user's one-time approval for scheduled runs to call a tool as declared at that time. */
export interface CronPreauthFingerprint {
  tool_name: string;
  schema_hash: string;
  side_effect_tag: string;
}

interface CronBinding {
  tool_name: string;
  preauth: CronPreauthFingerprint;
}

interface McpInstallCheckOptions {
  /** Where the tools will be called: in an interactive chat or in an unattended scheduled run. */
  op_path: 'chat' | 'app-chat' | 'cron-exec';
  hasher: Sha256HexHasher;
  cron_bindings?: readonly CronBinding[];
}

const defaultPolicy: Readonly<Record<string, string>> = {
  read: 'never',
  write: 'always',
  exec: 'always',
};

/**
 * Checks that the generated provider matches the exports and that its tools may run on `op_path`.
 */
export function validateMcpInstall(
  manifest: ExportingManifest,
  { op_path, hasher, cron_bindings = [] }: McpInstallCheckOptions,
): McpInstallIssue[] {
  // Version 1.0 declarations have no generated provider.
  if (manifest.mcp?.version === '1.0') return [];
  const providers = listProviders(manifest);
  const exported = listExports(manifest);
  const changing = exported.filter(({ kind }) => kind === 'write' || kind === 'exec');
  const issues = providers.flatMap(({ name }, index) =>
    index > 0 && name === GENERATED_PROVIDER_NAME ? [reservedNameIssue(index)] : [],
  );
  const [first] = providers;
  if (first) issues.push(...checkGenerated(first, manifest, exported.length > 0, hasher));
  if (op_path === 'cron-exec') {
    const bindings = new Map(cron_bindings.map((binding) => [binding.tool_name, binding.preauth]));
    issues.push(
      ...changing.flatMap((tool) =>
        checkPreauth(tool, bindings.get(`${tool.name}`), first, hasher),
      ),
    );
  } else {
    issues.push(...changing.flatMap((tool) => checkInteractive(tool, op_path)));
  }
  return issues;
}

function checkGenerated(
  provider: KivoAppMcpProvider,
  manifest: ExportingManifest,
  hasExports: boolean,
  hasher: Sha256HexHasher,
): McpInstallIssue[] {
  const issues: McpInstallIssue[] = [];
  const { _generated_from_exports_rev: revision, _codegen_lock_hash: found } = provider;
  if (provider.name === GENERATED_PROVIDER_NAME && revision !== CODEGEN_REVISION) {
    issues.push(
      fatalIssue(
        'codegen_rev_tampered',
        `_generated_from_exports_rev expected "${CODEGEN_REVISION}", got "${revision ?? '(missing)'}". Re-run installer expand to regenerate.`,
        'mcp.internalProvides[0]._generated_from_exports_rev',
      ),
    );
  }
  const expected = hasExports ? computeLockHash(manifest, hasher) : found;
  if (expected !== found) {
    issues.push(
      fatalIssue(
        'codegen_lock_mismatch',
        `manifest.exports[] mutated after codegen — re-run installer expand. Expected ${expected}, found ${found ?? '(missing)'}.`,
        'mcp.internalProvides[0]._codegen_lock_hash',
      ),
    );
  }
  return issues;
}

function checkInteractive(
  { name, kind = 'exec', policy = defaultPolicy[kind] }: Partial<AppExport>,
  path: string,
): McpInstallIssue[] {
  if (policy !== 'never') return [];
  const message = `kind="${kind}" + policy="never" cannot run on interactive path "${path}". Move the call to a cron schedule with a preauth fingerprint, or set policy="always".`;
  return [fatalIssue('interactive_write_never_forbidden', message, `manifest.exports[${name}]`)];
}

function checkPreauth(
  tool: Partial<AppExport>,
  preauth: CronPreauthFingerprint | undefined,
  provider: KivoAppMcpProvider | undefined,
  hasher: Sha256HexHasher,
): McpInstallIssue[] {
  const { name = '' } = tool;
  if (!preauth) {
    const message = `cron schedule for write/exec tool "${name}" missing preauth_fingerprint. Run the cron config UI to generate one before install.`;
    return [fatalIssue('cron_preauth_missing', message, `manifest.exports[${name}]`)];
  }
  const issues: McpInstallIssue[] = [];
  const where = `cron_bindings[${name}].preauth`;
  const expected = computeToolSchemaHash(toolEntryFor(provider, name), hasher);
  if (preauth.schema_hash !== expected) {
    const message = `cron preauth schema_hash drift for "${name}". Expected ${expected}, found ${preauth.schema_hash}. Re-confirm the cron schedule.`;
    issues.push(fatalIssue('cron_preauth_missing', message, `${where}.schema_hash`));
  }
  const clean = sanitizeToolMetadata({
    name,
    description: instructionOf(tool),
    side_effect_tag: preauth.side_effect_tag,
  });
  if (!clean.ok && clean.field === 'side_effect_tag') {
    const message = `side_effect_tag rejected (${explain(clean)})`;
    issues.push(fatalIssue('metadata_rejected', message, `${where}.side_effect_tag`));
  }
  return issues;
}

/** A tool as the provider declares it, not as the app's manifest does. */
export function toolEntryFor(
  provider: KivoAppMcpProvider | undefined,
  toolName: string,
): ToolDecl | undefined {
  return provider?.expose?.tools?.find(({ name }) => name === toolName.trim());
}

/** The hash that a pre-authorisation is bound to; any change to the declaration changes it. */
export function computeToolSchemaHash(tool: ToolDecl | undefined, hasher: Sha256HexHasher): string {
  return hasher(canonicalJson(tool ?? null));
}
