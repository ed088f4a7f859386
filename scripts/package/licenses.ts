import { globSync, readdirSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { collectPackageClosure } from './libraries.ts';

/**
 * The licenses of all libraries and fonts that the program may contain. Bundling drops their texts.
 * Packages with the same text share it.
 */
export function collectLicenses(project: string): string {
  const workspaces = globSync('packages/*/package.json', { cwd: project }).map(dirname);
  const folders = ['', ...workspaces].flatMap((workspace) => {
    const origin = join(project, workspace);
    return Object.keys({ ...readManifest(origin).dependencies }).flatMap((name) =>
      collectPackageClosure(name, origin, project),
    );
  });
  const packages = new Map<string, Set<string>>();
  for (const path of folders) {
    const folder = join(project, path);
    const { name, version, license, private: isOwn } = readManifest(folder);
    if (isOwn) continue;
    const file = readdirSync(folder).find((one) => /^(licen[cs]e|copying)/i.test(one));
    const text = file ? readFileSync(join(folder, file), 'utf8').trim() : `License: ${license}`;
    const users = packages.get(text) ?? new Set();
    packages.set(text, users.add(`${name} ${version}`));
  }
  return [...packages]
    .map(([text, users]) => `${[...users].sort().join('\n')}\n\n${text}\n`)
    .sort()
    .join(`\n${'-'.repeat(80)}\n\n`);
}

const readManifest = (folder: string) =>
  JSON.parse(readFileSync(join(folder, 'package.json'), 'utf8'));
