// Turns a manifest's exports into the app's MCP declaration, stored as `.kivoagent/app-mcp.json`.
import { createHash } from 'node:crypto';
import { mkdir } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { atomicWrite } from '@kivostrell/node-kit/atomic-write';
import { validateMcpInstall } from '../../contracts/mcp-export/install-check.ts';
import {
  type ExportingManifest,
  expandExportsToProvider,
  isFatal,
  listProviders,
  type McpDeclaration,
  type McpInstallIssue,
} from '../../contracts/mcp-export/provider.ts';
import { removeTree } from './file-tree.ts';
import { readAnyManifest } from './package-record.ts';

/** Its presence is what makes an app take part in MCP. */
export const APP_MCP_SIDECAR = '.kivoagent/app-mcp.json';

interface AppMcpSidecar {
  _source: 'manifest';
  _appId: string;
  _committed_at: string;
  _codegen_lock_hash?: string | undefined;
  _engine_rev?: string | undefined;
  mcp: McpDeclaration;
}

interface ProcessAppMcpResult {
  ok: boolean;
  issues: McpInstallIssue[];
  sidecarPath?: string;
}

const hasher = (text: string) => createHash('sha256').update(text).digest('hex');

/** Throws if the manifest cannot be read or the sidecar cannot be written. */
async function processAppMcp(appDir: string, appId: string): Promise<ProcessAppMcpResult> {
  const sidecarPath = join(appDir, APP_MCP_SIDECAR);
  // Readers trust the sidecar as the installer's, so one that the package ships must not survive.
  await removeTree(dirname(sidecarPath));
  const source: ExportingManifest | undefined = readAnyManifest(appDir);
  if (!source) {
    const path = join(appDir, 'manifest.json');
    throw new Error(`[app-mcp] read manifest failed at ${path}: missing or malformed`);
  }

  const { manifest, issues, codegenLockHash } = expandExportsToProvider(source, { hasher });
  if (!isFatal(issues)) issues.push(...validateMcpInstall(manifest, { op_path: 'chat', hasher }));
  if (isFatal(issues)) return { ok: false, issues };
  if (!manifest.mcp) return { ok: true, issues };

  const sidecar: AppMcpSidecar = {
    _source: 'manifest',
    _appId: appId,
    _committed_at: new Date().toISOString(),
    _codegen_lock_hash: codegenLockHash,
    _engine_rev: listProviders(manifest)[0]?._generated_from_exports_rev,
    mcp: manifest.mcp,
  };
  await mkdir(dirname(sidecarPath));
  await atomicWrite(sidecarPath, JSON.stringify(sidecar, null, 2));
  return { ok: true, issues, sidecarPath };
}

/** `processAppMcp` for an install: throws for a refused declaration and logs warnings. */
export async function declareAppMcp(appDir: string, appId: string): Promise<void> {
  const { ok, issues } = await processAppMcp(appDir, appId);
  if (!ok) {
    const summary = issues
      .filter(({ severity }) => severity === 'fatal')
      .map(({ rule, path, message }) => `${rule}${path ? `@${path}` : ''}: ${message}`);
    throw new Error(`mcp install rejected: ${summary.join('; ')}`);
  }
  const warnings = issues.map(({ rule, message }) => `${rule}: ${message}`).join('; ');
  if (warnings) console.warn(`[install] mcp warnings for ${appId}: ${warnings}`);
}
