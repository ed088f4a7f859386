// An id of this installation that never changes, since hosts' keys are derived from it.
import { execFile } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { mkdir, readFile, stat } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { promisify } from 'node:util';
import { atomicWrite } from '@kivostrell/node-kit/atomic-write';
import { messageOf } from '../../../contracts/message-of.ts';
import { getUserDataDir } from '../../core/paths.ts';

const FALLBACK_FILENAME = '.machine-id';
const STABLE_ID_RE = /^[0-9a-f-]{8,64}$/i;

export const resolveDesktopMachineId = createMachineIdResolver(getUserDataDir, readSystemId);

/** Concurrent calls share one resolution, and only a success is kept. */
export function createMachineIdResolver(
  getFolder: () => string,
  askSystem: () => Promise<string | undefined>,
): () => Promise<string> {
  let resolution: Promise<string> | undefined;
  return () => {
    resolution ??= resolve(join(getFolder(), FALLBACK_FILENAME), askSystem).catch((error) => {
      resolution = undefined;
      throw error;
    });
    return resolution;
  };
}

async function resolve(file: string, askSystem: () => Promise<string | undefined>) {
  const persisted = await readPersistedId(file).catch(() => undefined);
  if (persisted) return persisted;
  let lookupCause: string;
  try {
    const id = await askSystem();
    if (id) return id;
    lookupCause = `returned a non-string or empty value (${typeof id})`;
  } catch (error) {
    lookupCause = messageOf(error);
  }
  try {
    const id = randomUUID();
    await mkdir(dirname(file), { recursive: true });
    await atomicWrite(file, id, { mode: 0o600 });
    return id;
  } catch (error) {
    throw new Error(
      `desktop machineId resolution failed — OS lookup: ${lookupCause}; fallback persist: ${messageOf(error)}`,
    );
  }
}

async function readPersistedId(file: string): Promise<string | undefined> {
  const id = (await readFile(file, 'utf8')).trim();
  const { mode } = await stat(file);
  if (process.platform !== 'win32' && mode & 0o077) {
    console.warn(
      '[machine-id-provider] refusing world/group-readable .machine-id (mode=%s) — regenerating',
      (mode & 0o777).toString(8),
    );
    return undefined;
  }
  if (STABLE_ID_RE.test(id)) return id;
  if (id) console.warn('[machine-id-provider] .machine-id has unexpected format — regenerating');
  return undefined;
}

async function readSystemId(): Promise<string | undefined> {
  const run = async (program: string, ...args: string[]) =>
    (await promisify(execFile)(program, args, { timeout: 5_000, windowsHide: true })).stdout;
  if (process.platform === 'darwin') {
    const registry = await run('/usr/sbin/ioreg', '-rd1', '-c', 'IOPlatformExpertDevice');
    return /"IOPlatformUUID" = "([^"]+)"/.exec(registry)?.[1];
  }
  if (process.platform === 'win32') {
    const key = 'HKLM\\SOFTWARE\\Microsoft\\Cryptography';
    const value = await run('reg', 'query', key, '/v', 'MachineGuid', '/reg:64');
    return /REG_SZ\s+(\S+)/.exec(value)?.[1];
  }
  return (await readFile('/etc/machine-id', 'utf8')).trim();
}
