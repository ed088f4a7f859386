// Hands packages to the desktop, which reads them from disk.
import { rmSync } from 'node:fs';
import { mkdtemp, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { CliVariables } from '../../../../contracts/authoring/commands.ts';
import { callBridge } from '../../../../contracts/cli-bridge/client.ts';
import type { PackageFile } from '../../../../contracts/cli-bridge/messages.ts';
import type { AppMode } from '../../../../contracts/ipc/branch.ts';
import type { SilentRenderResult } from '../../../../contracts/ipc/silent-render.ts';
import { packageChecksum } from '../../../../contracts/package/zip/digest.ts';
import { callDesktop } from '../desktop.ts';

export const chooseInstallMode = (env: CliVariables = process.env): AppMode =>
  env.KIVOSTRELL_SDK_CREATE_BRANCH_FIRST === '1' ? 'branch' : 'main';

/** The file lies in a temporary folder of its own, which is removed afterwards. */
export async function withPackageFile<T>(
  bytes: Uint8Array,
  work: (file: PackageFile, folder: string) => Promise<T>,
): Promise<T> {
  const folder = await mkdtemp(join(tmpdir(), 'kivoapp-'));
  const remove = () => rmSync(folder, { recursive: true, force: true });
  process.once('exit', remove);
  try {
    const artifactPath = join(folder, 'app.kivo');
    await writeFile(artifactPath, bytes);
    return await work({ artifactPath, checksum: await packageChecksum(bytes) }, folder);
  } finally {
    process.off('exit', remove);
    remove();
  }
}

/** Loads a package in a hidden page under a temporary id. Nothing is installed. */
export async function withSandbox<T>(
  kivoPackage: PackageFile,
  work: (render: SilentRenderResult, probeAppId: string) => T | Promise<T>,
  timeoutMs?: number,
): Promise<T> {
  const input = { kivoPackage, timeoutMs };
  const { render, probeAppId } = await callDesktop('mountSandbox', { input });
  try {
    return await work(render, probeAppId);
  } finally {
    // If this fails, the sandbox expires by itself.
    await callBridge('teardownSandbox', { appId: probeAppId, signal: AbortSignal.timeout(10_000) });
  }
}
