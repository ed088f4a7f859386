// What `kivoapp capabilities` reports: the tool's own commands and the coding agents it can drive.
import { DOCUMENT_TOOLS } from '@kivostrell/kivoagent/documents/readers';

export const CAPABILITIES_SCHEMA_VERSION = '1';

interface AgentCapability {
  /** "vendor:product" */
  cliId: string;
  version: string;
  capabilities: Readonly<Record<string, boolean>>;
  auth: Readonly<Record<string, string>>;
  tools: readonly string[];
  install: Readonly<Record<string, string>>;
}

export interface CapabilitiesManifest {
  schema_version: typeof CAPABILITIES_SCHEMA_VERSION;
  kivostrell_cli: { version: string; commands: Readonly<Record<string, unknown>> };
  clis: readonly AgentCapability[];
}

const { freeze } = Object;

/** The tools that the built-in agent shares with an outside one. */
const commonTools = [
  ...['Bash', 'Read', 'Write', 'Edit', 'MultiEdit'],
  ...['Glob', 'Grep', 'LS', 'WebFetch'],
];

export const AGENT_TOOLS = freeze([...commonTools, ...DOCUMENT_TOOLS]);

/** Stands in when the tool cannot be asked. */
export const BASELINE_CAPABILITIES: CapabilitiesManifest = freeze({
  schema_version: CAPABILITIES_SCHEMA_VERSION,
  kivostrell_cli: freeze({ version: 'baseline', commands: freeze({}) }),
  clis: freeze([
    freeze({
      cliId: 'anthropic:claude-code',
      version: 'baseline',
      capabilities: freeze({ stream: true, resume: true, tools: true }),
      auth: freeze({ kind: 'api_key', env: 'ANTHROPIC_API_KEY' }),
      tools: freeze([...commonTools, 'WebSearch']),
      install: freeze({ kind: 'npm', pkg: '@anthropic-ai/claude-code' }),
    }),
  ]),
});

export function findCliCapability(
  manifest: Partial<CapabilitiesManifest> | null | undefined,
  cliId: string,
): AgentCapability | null {
  return manifest?.clis?.find((agent) => agent.cliId === cliId) ?? null;
}
