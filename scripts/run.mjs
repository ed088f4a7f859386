// Runs one command of the project after whatever set-up it still lacks. It starts on any Node that
// npm finds, so it is plain JavaScript; everything after the packages runs on the project's own Node.
import { spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';

const root = dirname(dirname(fileURLToPath(import.meta.url)));
process.chdir(root);
const ownNode = join(
  root,
  'node_modules',
  'node',
  'bin',
  process.platform === 'win32' ? 'node.exe' : 'node',
);

const lockHash = createHash('sha256').update(readFileSync('package-lock.json')).digest('hex');
const stamp = join('node_modules', '.kivostrell-installed');

if (!existsSync(ownNode) || !existsSync(stamp) || readFileSync(stamp, 'utf8') !== lockHash) {
  console.log('Installing packages …');
  // npm writes this file when it is through. Without it an installation was broken off, and only
  // `npm ci`, which starts by deleting everything, notices packages that are there by half.
  const finished = join('node_modules', '.package-lock.json');
  const args = [existsSync(finished) ? 'install' : 'ci', '--loglevel=error'];
  rmSync(finished, { force: true });
  const npm = process.env.npm_execpath;
  const done = npm
    ? spawnSync(process.execPath, [npm, ...args], { stdio: 'inherit' })
    : spawnSync('npm', args, { stdio: 'inherit', shell: process.platform === 'win32' });
  if (done.status !== 0) process.exit(done.status ?? 1);
  writeFileSync(stamp, lockHash);
}

if (Number(process.versions.node.split('.')[0]) >= 24) {
  // Loads everything that follows in half the time.
  const { enableCompileCache } = await import('node:module');
  enableCompileCache(join(root, 'build', 'code-cache'));
  await import('./tasks.ts');
} else {
  const done = spawnSync(ownNode, [join(root, 'scripts', 'run.mjs'), ...process.argv.slice(2)], {
    stdio: 'inherit',
    env: {
      ...process.env,
      PATH: `${dirname(ownNode)}${process.platform === 'win32' ? ';' : ':'}${process.env.PATH}`,
    },
  });
  process.exit(done.status ?? 1);
}
