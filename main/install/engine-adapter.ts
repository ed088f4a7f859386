// The install transaction's use of the app contract: identity database, validation, conflicts.
import { join } from 'node:path';
import { installDnaAdapter } from '../../contracts/identity-db/adapter.ts';
import { writeDnaRegistry } from '../../contracts/identity-db/registry.ts';
import { createBetterSqliteDnaAdapter } from '../../contracts/identity-db/sqlite-adapter.ts';
import {
  type ToolSchemaIssue,
  validateToolInputSchema,
} from '../../contracts/identity-db/tool-schema.ts';
import type {
  InstallDecision,
  InstalledVersion,
  PackageTool,
  StagedPackage,
} from '../../contracts/install/records.ts';
import { decideInstallAction } from '../../contracts/publish/install-decision.ts';
import { checkStagedFiles } from './check-staged-files.ts';
import { InstallFailure } from './failure.ts';
import { derivePackageFromStaging } from './package-record.ts';

const sqlite = createBetterSqliteDnaAdapter();
installDnaAdapter(sqlite);

/** Gives a staged package its identity database and validates it. Throws an `InstallFailure`. */
export async function validateKivoPackage(stagingDir: string): Promise<StagedPackage> {
  const pkg = derivePackageFromStaging(stagingDir);
  const toolErrors = findToolErrors(pkg.capabilities);
  // The file check of a v1 package expects the database, which in turn refuses invalid tools.
  createDnaDb(toolErrors.length === 0 ? pkg : { ...pkg, capabilities: [] });
  const fileErrors = (await checkStagedFiles(stagingDir)).map(({ path, field, message }) =>
    // Messages of the JSON file checks start with "must" and name neither file nor field.
    field && message.startsWith('must') ? `${path}: ${field} ${message}` : message,
  );
  const errors = fileErrors.length > 0 ? fileErrors : toolErrors;
  if (errors.length > 0) throw new InstallFailure('E_VALIDATION', errors.join('; '), { errors });
  return pkg;
}

/** Replaces a database that the package ships or an earlier call made. */
export function createDnaDb(pkg: StagedPackage): void {
  const path = join(pkg.stagingDir, 'dna.db');
  const now = new Date().toISOString();
  const identity = {
    id: pkg.app_id,
    version: pkg.app_version,
    lineage: pkg.lineage ?? '',
    name: pkg.name,
    description: pkg.description,
    runtime: pkg.runtime_version.replace(/@.*/, ''),
    runtime_version: pkg.runtime_version,
    created_at: now,
  };
  const tools = pkg.capabilities.map((tool) => ({
    ...tool,
    input_schema: JSON.stringify(tool.input_schema),
    added_at: now,
  }));
  sqlite.remove(path);
  const result = writeDnaRegistry(path, identity, tools);
  if (result.ok) return;
  const reason = 'reason' in result.error ? result.error.reason : result.error.code;
  throw new InstallFailure('E_ENGINE_UNAVAILABLE', `cannot create dna.db: ${reason}`);
}

function findToolErrors(tools: readonly PackageTool[]): string[] {
  const seen = new Set<string>();
  return tools.flatMap(({ tool_name, input_schema }) => {
    if (tool_name === '') return ['tool_name missing'];
    if (seen.has(tool_name)) return [`duplicate tool_name: ${tool_name}`];
    seen.add(tool_name);
    const issues: ToolSchemaIssue[] = [];
    validateToolInputSchema(input_schema, 'input_schema', issues);
    return issues.map(({ field, message }) => `tool ${tool_name}: ${field}: ${message}`);
  });
}

export function resolveInstallConflict(
  candidate: InstalledVersion,
  installed: InstalledVersion | undefined,
): InstallDecision {
  const identityOf = ({ app_id, app_version, lineage = '' }: InstalledVersion) => ({
    id: app_id,
    version: app_version,
    lineage,
  });
  const decision = decideInstallAction(identityOf(candidate), installed && identityOf(installed));
  switch (decision.action) {
    case 'install_new':
    case 'reinstall':
      return { kind: decision.action };
    case 'coexist':
      return { kind: 'coexist', new_app_id: decision.new_app_id, lineage_suffix: decision.suffix };
    case 'upgrade':
      return { kind: 'upgrade', from_version: decision.from, to_version: decision.to };
    case 'downgrade':
      return {
        kind: 'downgrade',
        from_version: decision.from,
        to_version: decision.to,
        needs_user_confirm: true,
      };
  }
}
