// Installs one pinned native package of Claude Code. No package manager and no install script runs.
import { join } from 'node:path';
import { z } from 'zod';
import { withoutEndSlashes } from '../../../contracts/end-slashes.ts';
import { messageOf } from '../../../contracts/message-of.ts';
import { getDotFolder } from '../../core/paths.ts';
import { readTextIfThere } from '../../core/read-text.ts';
import {
  extractSingleFileFromTgz,
  fetchHttpsPayload,
  verifySubresourceIntegrity,
} from './download.ts';
import { wrapperFor, writeExecutable } from './managed-commands.ts';
import { AGENT_BINARY_NAME, downloadSourcesFile, managedAgentPath } from './outside-agent.ts';

const PACKAGE_PREFIX = '@anthropic-ai/claude-code';
const PINNED_VERSION = '2.1.143';
const IDLE_TIMEOUT_MS = 60_000;

const configSchema = z.object({
  /** Tried in this order. */
  sources: z.array(
    z.object({ name: z.string(), baseUrl: z.string(), allowedHosts: z.array(z.string()) }),
  ),
  /** "sha512-…" of the pinned version, by "<platform>-<arch>". */
  integrity: z.record(z.string(), z.string()),
});

export async function installClaudeCodeFromNpm(report: (line: string) => void) {
  const target = `${process.platform}-${process.arch}`;
  const packageName = `${PACKAGE_PREFIX}-${target}`;
  const { sources, integrity } = await readConfig();
  const expected = integrity[target];
  if (!expected) throw new Error(`no pinned package for ${target}`);

  let failure: unknown = new Error('no download source is configured');
  for (const { name: sourceName, baseUrl, allowedHosts } of sources) {
    let archive: Buffer;
    try {
      const url = buildPinnedNpmTarballUrl(baseUrl, packageName);
      archive = await fetchHttpsPayload(url, { allowedHosts, timeoutMs: IDLE_TIMEOUT_MS });
      if (!verifySubresourceIntegrity(archive, expected)) throw new Error('integrity mismatch');
    } catch (error) {
      report(`download from ${sourceName} failed: ${messageOf(error)}`);
      failure = error;
      continue;
    }
    const binary = join(getDotFolder(), 'claude-code', PINNED_VERSION, AGENT_BINARY_NAME);
    const content = await extractSingleFileFromTgz(archive, `package/${AGENT_BINARY_NAME}`);
    await writeExecutable(binary, content);
    await writeExecutable(managedAgentPath(), wrapperFor([binary]));
    return { packageName, version: PINNED_VERSION, sourceName };
  }
  throw failure;
}

function buildPinnedNpmTarballUrl(baseUrl: string, packageName: string): string {
  const fileName = `${packageName.split('/').at(-1)}-${PINNED_VERSION}.tgz`;
  return `${withoutEndSlashes(baseUrl)}/${packageName}/-/${fileName}`;
}

async function readConfig() {
  const text = await readTextIfThere(downloadSourcesFile());
  if (text === undefined) {
    throw new Error('this build has no download source; install Claude Code yourself and rescan');
  }
  return configSchema.parse(JSON.parse(text));
}
