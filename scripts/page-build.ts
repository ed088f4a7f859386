// Builds the pages of the shell, but only when something that they are made of has changed.
import { createHash } from 'node:crypto';
import { existsSync, globSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { run } from './run-program.ts';

const stamp = 'build/pages.stamp';
const sources = ['src/**', 'contracts/**', 'packages/*/src/**', 'package.json', 'vite.config.ts'];

export function buildPagesIfChanged(): void {
  const current = describeSources();
  if (existsSync(stamp) && readFileSync(stamp, 'utf8') === current) return;
  console.log('Building the pages …');
  run('vite', ['build', '--logLevel', 'warn']);
  writeFileSync(stamp, current);
}

/** Names, sizes and times are enough; folders tell of what was removed. */
function describeSources(): string {
  const hash = createHash('sha256');
  for (const path of globSync(sources).sort()) {
    if (/\.test\.tsx?$/.test(path)) continue;
    const { size, mtimeMs } = statSync(path);
    hash.update(`${path} ${size} ${mtimeMs}\n`);
  }
  return hash.digest('hex');
}
