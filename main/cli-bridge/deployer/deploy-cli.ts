// Keeps the user's `kivoapp` command up to date and has it set up the outside AI tools. The tool
// loads its code from the program's folder, so what is deployed is a launcher, not a copy.
import { execFile } from 'node:child_process';
import { createHash } from 'node:crypto';
import { existsSync } from 'node:fs';
import { mkdir, readFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { promisify } from 'node:util';
import { atomicWrite } from '@kivostrell/node-kit/atomic-write';
import { CLI_VERSION } from '../../../contracts/authoring/commands.ts';
import type { SetupState } from '../../../contracts/ipc/cli-tools.ts';
import { messageOf } from '../../../contracts/message-of.ts';
import { getAppVersion } from '../../core/app-version.ts';
import { inMainWindowLocale } from '../../core/page-locale.ts';
import { getDotFolder } from '../../core/paths.ts';
import { readTextIfThere } from '../../core/read-text.ts';
import { managedCommandPath, wrapperFor, writeExecutable } from './managed-commands.ts';
import { findBundledAgent, managedAgentPath } from './outside-agent.ts';

const SETUP_TIMEOUT_MS = 15_000;
const QUERY_TIMEOUT_MS = 10_000;

const launcherPath = () => managedCommandPath('kivoapp');
const stampPath = () => join(getDotFolder(), 'cli', 'deployed.json');
const setupStatePath = () => join(getDotFolder(), 'cli', 'setup-state.json');

function getCliScript(): string {
  const shipped = new URL('../../../packages/kivostrell-cli/cli.mjs', import.meta.url);
  return process.env.KIVOSTRELL_CLI || fileURLToPath(shipped);
}

/** Never throws. */
export async function deployCliAndSetup(): Promise<void> {
  try {
    const hasChanged = await deployIfNeeded();
    if (!hasChanged) console.log('[cli-deployer] version and content are unchanged');
    if (hasChanged || (await readSetupState())?.appVersion !== getAppVersion()) await runSetupAll();
  } catch (error) {
    console.warn(`[cli-deployer] deployment failed: ${messageOf(error)}`);
  }
}

export async function ensureDeployed(): Promise<void> {
  await deployIfNeeded().catch(async (cause) => {
    const text = { en: 'The kivoapp command could not be set up', zh: 'CLI 未部署' };
    throw new Error(await inMainWindowLocale(text), { cause });
  });
}

export async function readSetupState(): Promise<SetupState | null> {
  try {
    return JSON.parse(await readFile(setupStatePath(), 'utf8'));
  } catch {
    return null;
  }
}

/** A failed run is stored too, without tools. */
export async function runSetupAll(): Promise<SetupState> {
  const tools = await readList<SetupState['tools'][number]>('all', 'configured', SETUP_TIMEOUT_MS);
  const lastSetup = new Date().toISOString();
  const state = { cliVersion: CLI_VERSION, appVersion: getAppVersion(), lastSetup, tools };
  await atomicWrite(setupStatePath(), JSON.stringify(state, null, 2));
  console.log(`[cli-deployer] ${tools.length} tool(s) configured`);
  return state;
}

export async function runDetectTools(): Promise<string[]> {
  if (!existsSync(launcherPath())) return [];
  // The command that we install is not on the search path, where the tool would look.
  const ours = findBundledAgent() || existsSync(managedAgentPath()) ? ['claude-code'] : [];
  const detected = await readList<string>('--list', 'detected', QUERY_TIMEOUT_MS);
  return [...new Set([...ours, ...detected])];
}

export async function readInstallableSkill(): Promise<string> {
  return runCli(['skill', '--installable'], QUERY_TIMEOUT_MS).catch((error) => {
    throw new Error(error.stderr?.trim() || messageOf(error));
  });
}

/** Returns whether it has deployed. */
async function deployIfNeeded(): Promise<boolean> {
  const script = getCliScript();
  const launcher = wrapperFor([process.execPath, script]);
  const sha256 = createHash('sha256')
    .update(await readFile(script))
    .digest('hex');
  const stamp = JSON.stringify({ appVersion: getAppVersion(), sha256 });
  const [oldLauncher, oldStamp] = await Promise.all(
    [launcherPath(), stampPath()].map((path) => readTextIfThere(path)),
  );
  if (oldLauncher === launcher && oldStamp === stamp) return false;
  await writeExecutable(launcherPath(), launcher);
  await mkdir(dirname(stampPath()), { recursive: true });
  await atomicWrite(stampPath(), stamp);
  return true;
}

/** A list in the result of `kivoapp setup`; empty if the tool fails or prints something else. */
async function readList<Item>(
  argument: string,
  member: string,
  timeoutMs: number,
): Promise<Item[]> {
  try {
    const { ok, data } = JSON.parse(await runCli(['setup', argument, '--json'], timeoutMs));
    return ok !== false && Array.isArray(data?.[member]) ? data[member] : [];
  } catch (error) {
    console.warn(`[cli-deployer] setup ${argument} failed: ${messageOf(error)}`);
    return [];
  }
}

async function runCli(words: string[], timeoutMs: number): Promise<string> {
  const options = { timeout: timeoutMs, windowsHide: true };
  return (await promisify(execFile)(process.execPath, [getCliScript(), ...words], options)).stdout;
}
