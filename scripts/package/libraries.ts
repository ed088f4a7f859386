// Copies the libraries that stay outside the bundle, with everything that they depend on.
import { cpSync, existsSync, readFileSync } from 'node:fs';
import { basename, dirname, join, relative } from 'node:path';
import type { Target } from '@kivostrell/desktop-runtime/updates/feed';

const leftOut = new Set([
  'node_modules',
  '.git',
  '.github',
  'test',
  'tests',
  '__tests__',
  'docs',
  'examples',
]);

/** Each library keeps its place below `node_modules`, so two versions of one can both ship. */
export function copyLibraries(names: string[], project: string, outDir: string, target: Target) {
  const folders = new Set(names.flatMap((name) => collectPackageClosure(name, project, project)));
  const isWanted = (path: string) => {
    const name = basename(path);
    if (basename(dirname(path)) !== 'prebuilds') return !leftOut.has(name);
    return name.includes(`${target.platform}-`) && name.includes(target.arch);
  };
  for (const folder of folders) {
    cpSync(join(project, folder), join(outDir, folder), {
      recursive: true,
      dereference: true,
      filter: (path) => path === join(project, folder) || isWanted(path),
    });
  }
  return [...folders].sort();
}

/** The folders of a library and of its dependencies, relative to the project. */
export function collectPackageClosure(
  name: string,
  origin: string,
  project: string,
  seen = new Set<string>(),
): string[] {
  const folder = findPackage(name, origin, project);
  if (!folder) throw new Error(`${name} is not installed, and the package needs it`);
  if (seen.has(folder)) return [];
  seen.add(folder);
  const manifest = JSON.parse(readFileSync(join(folder, 'package.json'), 'utf8'));
  // Optional ones are mostly binaries, of which only this platform's are installed.
  const optional = Object.keys({ ...manifest.optionalDependencies });
  const needed = Object.keys({ ...manifest.dependencies }).filter((one) => !optional.includes(one));
  return [
    relative(project, folder),
    ...[...needed, ...optional.filter((one) => findPackage(one, folder, project))].flatMap((one) =>
      collectPackageClosure(one, folder, project, seen),
    ),
  ];
}

/** Searches by folder, because an export map may hide `package.json` from the resolver. */
function findPackage(name: string, origin: string, project: string): string | undefined {
  if (name.includes('\\') || name.split('/').some((part) => /^\.{0,2}$/.test(part))) {
    throw new Error(`refusing to resolve suspicious package name ${JSON.stringify(name)}`);
  }
  for (let folder = origin; folder.startsWith(project); folder = dirname(folder)) {
    const candidate = join(folder, 'node_modules', name);
    if (existsSync(join(candidate, 'package.json'))) return candidate;
  }
  return undefined;
}
