// Runs a project command after any set-up that is still missing. It must start on whatever Node the
// machine has, so it is plain JavaScript; after the install it switches to the project's own Node.
import { spawnSync } from 'node:child_process';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { ensurePackages } from './install.mjs';

const root = dirname(dirname(fileURLToPath(import.meta.url)));
process.chdir(root);
const ownNode = join(
  root,
  'node_modules',
  'node',
  'bin',
  process.platform === 'win32' ? 'node.exe' : 'node',
);

await ensurePackages();

if (Number(process.versions.node.split('.')[0]) >= 24) {
  // The compile cache halves the time it takes to load the program.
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
