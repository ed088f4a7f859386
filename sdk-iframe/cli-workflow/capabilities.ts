// Asks `kivoapp` which coding agents it can drive, once in the server's life.
import {
  BASELINE_CAPABILITIES,
  CAPABILITIES_SCHEMA_VERSION,
  type CapabilitiesManifest,
} from '../../contracts/authoring/capabilities.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { runCommandCollect } from '../children/run-command.ts';

type CapabilitiesLoadResult =
  | { ok: true; manifest: CapabilitiesManifest; source: 'kivostrell-cli' }
  | { ok: true; manifest: CapabilitiesManifest; source: 'baseline'; fallbackReason: string }
  | { ok: false; reason: string };

interface CapabilitiesRequest {
  kivostrellCli?: string;
  env?: NodeJS.ProcessEnv;
  fallbackOnError?: boolean;
}

const TIMEOUT_MS = 20_000;

/** Failures are cached too. */
let cached: CapabilitiesLoadResult | null = null;

export const getCachedCapabilities = () => cached;

export function clearCapabilitiesCache(): void {
  cached = null;
}

/** Never throws. */
export async function loadCapabilities(
  request: CapabilitiesRequest = {},
): Promise<CapabilitiesLoadResult> {
  if (cached) return cached;
  const { env = process.env, kivostrellCli, fallbackOnError = true } = request;
  try {
    const manifest = await askTool(kivostrellCli || env.KIVOSTRELL_CLI, env);
    cached = { ok: true, manifest, source: 'kivostrell-cli' };
  } catch (error) {
    const reason = messageOf(error);
    cached = fallbackOnError
      ? { ok: true, manifest: BASELINE_CAPABILITIES, source: 'baseline', fallbackReason: reason }
      : { ok: false, reason };
  }
  return cached;
}

async function askTool(
  script: string | undefined,
  env: NodeJS.ProcessEnv,
): Promise<CapabilitiesManifest> {
  if (!script) throw new Error('KIVOSTRELL_CLI not set');
  const { code, stdout, stderr } = await runCommandCollect(
    process.execPath,
    [script, 'capabilities', '--json'],
    { env: { ...env, KIVOSTRELL_NODE: process.execPath }, timeoutMs: TIMEOUT_MS },
  );
  if (code !== 0)
    throw new Error(`kivostrell capabilities exited ${code}: ${stderr.slice(0, 200)}`);
  const output = parseOutput(stdout);
  const isEnvelope = output?.toolId === 'capabilities' && output.ok === true && output.data;
  const manifest = isEnvelope ? output.data : output;
  const version = manifest?.schema_version;
  if (version === CAPABILITIES_SCHEMA_VERSION) return manifest;
  throw new Error(
    `schema_version mismatch: got '${version}', expected '${CAPABILITIES_SCHEMA_VERSION}'`,
  );
}

function parseOutput(stdout: string) {
  try {
    return JSON.parse(stdout);
  } catch (error) {
    throw new Error(`capabilities JSON parse failed: ${messageOf(error)}`);
  }
}
