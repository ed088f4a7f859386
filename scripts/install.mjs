// Installs the packages of the lock file when some are missing. Plain JavaScript, like `run.mjs`.
import { spawnSync } from 'node:child_process';
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { setTimeout as sleep } from 'node:timers/promises';

/** npm's own record of what is installed; it is written last. */
const installedList = 'node_modules/.package-lock.json';
/** Holds the id of the installing process, and stays behind if the installation is interrupted. */
const marker = 'build/installing.pid';

export async function ensurePackages() {
  while (isAnotherInstalling()) await sleep(200);
  const wasInterrupted = existsSync(marker);
  if (!wasInterrupted && isInstalled()) return;

  console.log('Installing packages …');
  mkdirSync('build', { recursive: true });
  writeFileSync(marker, String(process.pid));
  // Only `npm ci`, which deletes everything first, repairs half-extracted packages.
  const command = wasInterrupted || !existsSync(installedList) ? 'ci' : 'install';
  const { status } = runNpm([command, '--loglevel=error']);
  // npm rolls back after an error that it reports; only a killed one leaves a mess.
  if (status !== null) rmSync(marker, { force: true });
  if (status !== 0) process.exit(status ?? 1);
}

function isInstalled() {
  if (!existsSync(installedList)) return false;
  const readPackages = (file) => JSON.parse(readFileSync(file, 'utf8')).packages;
  const installed = readPackages(installedList);
  return Object.entries(readPackages('package-lock.json')).every(
    ([path, { version, optional, devOptional }]) =>
      !path.includes('node_modules/') ||
      (path in installed ? installed[path].version === version : optional || devOptional),
  );
}

function isAnotherInstalling() {
  try {
    const pid = Number(readFileSync(marker, 'utf8'));
    return pid > 0 && pid !== process.pid && process.kill(pid, 0);
  } catch {
    // No marker, or its process is gone.
    return false;
  }
}

function runNpm(args) {
  const npm = process.env.npm_execpath;
  return npm
    ? spawnSync(process.execPath, [npm, ...args], { stdio: 'inherit' })
    : spawnSync('npm', args, { stdio: 'inherit', shell: process.platform === 'win32' });
}
