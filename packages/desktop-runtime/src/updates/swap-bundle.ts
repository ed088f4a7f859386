// The macOS update helper: `ShipIt <label> <state file>`. See bundle-installer.ts.
import { cpSync, existsSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { isProcessAlive } from '@kivostrell/node-kit/process-tree';
import { systemTools } from '@kivostrell/node-kit/system-tools';

const stateFile = process.argv[3] ?? '';
const state = readFileSync(stateFile, 'utf8');
const readPath = (key: string) =>
  fileURLToPath(new RegExp(`<key>${key}</key><string>(.*?)<`).exec(state)?.[1] ?? '');
const [target, update] = [readPath('targetBundleURL'), readPath('updateBundleURL')];
const remove = (path: string) => rmSync(path, { recursive: true, force: true });

// The fallback script starts a second helper if the first is slow. Two that copy into one folder
// would swap in an incomplete bundle.
const lockFile = `${stateFile}.lock`;
const lockOwner = existsSync(lockFile) && Number(readFileSync(lockFile, 'utf8'));
if (lockOwner && isProcessAlive(lockOwner)) process.exit(0);
writeFileSync(lockFile, `${process.pid}`);

const parent = Number(process.env.SHIPIT_PARENT_PID);
while (parent && isProcessAlive(parent)) await sleep(100);

const [incoming, outgoing] = [`${target}.new`, `${target}.old`];
try {
  // Copied first, since the cache may be on another volume. The update stays there for a retry.
  remove(incoming);
  cpSync(update, incoming, { recursive: true, verbatimSymlinks: true });
  remove(outgoing);
  renameSync(target, outgoing);
  renameSync(incoming, target);
  for (const path of [stateFile, dirname(update), outgoing]) remove(path);
} finally {
  if (!existsSync(target)) renameSync(outgoing, target);
  remove(incoming);
  remove(lockFile);
  if (state.includes('<key>launchAfterInstallation</key><true/>')) {
    systemTools.startDetached('/usr/bin/open', [target]);
  }
}
