// The part of an app's MCP declaration that the shell's dialogs show.
import { isOneOf, isRecord, isText, recordsOf, textOf } from '../records.ts';
import { GENERATED_PROVIDER_NAME, type ToolKind } from './provider.ts';

type McpToolKind = ToolKind;
export type McpPublisherTrustLevel = 'verified' | 'community' | 'unknown';

export interface McpToolDeclLite {
  name: string;
  description: string;
  /** Absent means `read`. */
  kind?: McpToolKind;
  deprecated?: boolean;
  inputSchema?: Record<string, unknown>;
}

export interface McpProviderLite {
  name: string;
  expose: { tools?: McpToolDeclLite[] };
  expose_to: 'kivoagent_only' | 'public';
  signature?: { algorithm: string; pubkey_id: string; payload?: 'manifest' | 'package' };
  expose_since?: string;
}

export interface McpManifestLite {
  internalProvides?: McpProviderLite[];
  publicProvides?: McpProviderLite[];
}

export function toolsOf(providers: readonly McpProviderLite[] = []): McpToolDeclLite[] {
  return providers.flatMap((provider) => provider.expose.tools ?? []);
}

export function classifyRisk({
  internalProvides = [],
  publicProvides = [],
}: McpManifestLite): 'low' | 'medium' | 'high' {
  const isPublic = publicProvides.length > 0;
  const canAct = toolsOf([...internalProvides, ...publicProvides]).some(
    ({ kind }) => kind === 'write' || kind === 'exec',
  );
  if (isPublic && canAct) return 'high';
  return isPublic || canAct ? 'medium' : 'low';
}

/** The providers of an unvalidated manifest, including the one generated from its exports. */
export function readMcpManifestLite(manifest: Record<string, unknown>): Required<McpManifestLite> {
  const mcp = isRecord(manifest.mcp) ? manifest.mcp : {};
  const exported = recordsOf(manifest.exports);
  const internal = recordsOf(mcp.internalProvides);
  const providers = [
    ...(exported.length > 0
      ? [
          { name: GENERATED_PROVIDER_NAME, expose: { tools: exported } },
          ...internal.filter(({ name }) => name !== GENERATED_PROVIDER_NAME),
        ]
      : internal),
    ...recordsOf(mcp.publicProvides).map((provider) => ({ ...provider, expose_to: 'public' })),
  ].map(readProvider);
  // A provider that calls itself public is shown as public, whichever list it stands in.
  return {
    internalProvides: providers.filter(({ expose_to }) => expose_to !== 'public'),
    publicProvides: providers.filter(({ expose_to }) => expose_to === 'public'),
  };
}

function readProvider(provider: Record<string, unknown>): McpProviderLite {
  const { name, expose, expose_to, expose_since, signature } = provider;
  return {
    name: textOf(name),
    expose: { tools: recordsOf(isRecord(expose) && expose.tools).map(readTool) },
    expose_to: expose_to === 'public' ? 'public' : 'kivoagent_only',
    ...(isText(expose_since) && { expose_since }),
    ...(isRecord(signature) && {
      signature: { algorithm: textOf(signature.algorithm), pubkey_id: textOf(signature.pubkey_id) },
    }),
  };
}

function readTool(tool: Record<string, unknown>): McpToolDeclLite {
  const { kind } = tool;
  return {
    name: textOf(tool.name),
    description: textOf(tool.mcp_instruction) || textOf(tool.description),
    ...(isOneOf(['read', 'write', 'exec'] as const, kind) && { kind }),
    ...(Boolean(tool.deprecated) && { deprecated: true }),
    ...(isRecord(tool.inputSchema) && { inputSchema: tool.inputSchema }),
  };
}
