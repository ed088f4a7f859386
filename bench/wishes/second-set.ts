// Reads the apps of `second-set/`, see the README there.
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';

export interface SampleApp {
  key: string;
  request: string;
  files: Record<string, string>;
  /** By name: the files with that bug in them. */
  bugs: Record<string, Record<string, string>>;
}

interface Bug {
  name: string;
  file: string;
  find: string;
  replace: string;
}

const folder = fileURLToPath(new URL('second-set/', import.meta.url));

export const readSecondSet = (): SampleApp[] =>
  readdirSync(folder, { withFileTypes: true })
    .filter((entry) => entry.isDirectory())
    .map(({ name }) => readApp(name));

function readApp(key: string): SampleApp {
  const read = (name: string) => readFileSync(join(folder, key, name), 'utf8');
  const names = readdirSync(join(folder, key)).filter((name) => !/^(?:request|bugs)\./.test(name));
  const manifest = JSON.stringify({ name: key, capabilities: ['ui', 'storage', 'database'] });
  const files = {
    'manifest.json': manifest,
    ...Object.fromEntries(names.map((name) => [name, read(name)])),
  };
  const bugs: Bug[] = JSON.parse(read('bugs.json'));
  return {
    key,
    request: read('request.txt').trim(),
    files,
    bugs: Object.fromEntries(bugs.map((bug) => [bug.name, spoil(key, files, bug)])),
  };
}

function spoil(key: string, files: SampleApp['files'], { name, file, find, replace }: Bug) {
  const parts = files[file]?.split(find) ?? [];
  if (parts.length !== 2) throw new Error(`${key}/${name}: not once in ${file}: ${find}`);
  return { ...files, [file]: parts.join(replace) };
}
