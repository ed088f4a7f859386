// Node and the native libraries for a system that need not be this one. npm checks each download
// against the digest in a lock file.
import { cpSync, globSync } from 'node:fs';
import { join } from 'node:path';
import type { Target } from '@kivostrell/desktop-runtime/updates/feed';
import { systemTools } from '@kivostrell/node-kit/system-tools';
import { root } from './bundle.ts';
import type { Binaries } from './program-folder.ts';

const nodePackages = join(import.meta.dirname, 'node');

/** `project` becomes a folder with the target's `node_modules`. */
export async function fetchBinaries(project: string, target: Target): Promise<Binaries> {
  for (const file of globSync(['package.json', 'package-lock.json', 'packages/*/package.json'], {
    cwd: root,
  })) {
    cpSync(join(root, file), join(project, file));
  }
  await installFor(target, project, '--omit', 'dev');
  const folder = join(project, 'node');
  cpSync(nodePackages, folder, { recursive: true });
  await installFor(target, folder);
  const [node] = globSync('node_modules/*/bin/node*', { cwd: folder });
  if (!node) throw new Error(`npm has installed no Node for ${target.platform}-${target.arch}`);
  return { ...target, project, node: join(folder, node) };
}

/** Installs what the folder's lock file lists. */
export async function installFor({ platform, arch }: Target, folder: string, ...options: string[]) {
  const system = ['--os', platform, '--cpu', arch, '--force', '--ignore-scripts'];
  await systemTools.run('npm', ['ci', '--prefix', folder, ...system, ...options]);
}
