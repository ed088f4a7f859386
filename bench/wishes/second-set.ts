// Reads the apps of `second-set/`, see the README there.
import { existsSync, readdirSync, readFileSync } from 'node:fs';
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
  from: string;
  to: string;
}

const folder = fileURLToPath(new URL('second-set/', import.meta.url));

export const readSecondSet = (): SampleApp[] =>
  readdirSync(folder, { withFileTypes: true })
    .filter((entry) => entry.isDirectory())
    .map(({ name }) => readApp(name));

function readApp(key: string): SampleApp {
  const read = (name: string) => readFileSync(join(folder, key, name), 'utf8');
  const paths = readdirSync(join(folder, key, 'files'), { recursive: true, encoding: 'utf8' });
  const files = Object.fromEntries(
    paths.filter((path) => /\.\w+$/.test(path)).map((path) => [path, read(join('files', path))]),
  );
  const bugs: Bug[] = existsSync(join(folder, key, 'bugs.json'))
    ? JSON.parse(read('bugs.json'))
    : [];
  return {
    key,
    request: read('request.txt').trim(),
    files,
    bugs: Object.fromEntries(bugs.map((bug) => [bug.name, spoil(key, files, bug)])),
  };
}

function spoil(key: string, files: SampleApp['files'], { name, file, from, to }: Bug) {
  const parts = files[file]?.split(from) ?? [];
  if (parts.length !== 2) throw new Error(`${key}/${name}: not once in ${file}: ${from}`);
  return { ...files, [file]: parts.join(to) };
}
