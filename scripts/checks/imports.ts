// Which folder may import which: processes and pages meet only in `contracts`.
import { globSync, readFileSync } from 'node:fs';
import { dirname, join, normalize, sep } from 'node:path';

const mayImport: Record<string, string[]> = {
  contracts: ['packages'],
  main: ['contracts', 'packages'],
  src: ['contracts', 'packages'],
  'sdk-iframe': ['contracts', 'packages'],
  packages: [],
};
const importPattern = /(?:from|import)\s*\(?\s*['"]([^'"\n]+)['"]/g;

const wrong: string[] = [];
for (const [folder, allowed] of Object.entries(mayImport)) {
  const files = globSync(`${folder}/**/*.{ts,tsx,mjs}`, { exclude: ['**/node_modules/**'] });
  for (const file of files) {
    // Tests may use what several tests share.
    const open = file.includes('.test.') ? [...allowed, 'testing'] : allowed;
    for (const [, target] of readFileSync(file, 'utf8').matchAll(importPattern)) {
      const reached = reachedFolder(file, target ?? '');
      if (reached && reached !== ownFolder(file) && !open.includes(reached.split('/')[0] ?? '')) {
        wrong.push(
          `${file} imports ${target}: ${folder} may import ${open.join(', ') || 'other packages by name'}`,
        );
      }
    }
  }
}
if (wrong.length > 0) {
  console.error(wrong.join('\n'));
  process.exit(1);
}

function ownFolder(path: string): string {
  const parts = path.split(sep);
  return parts[0] === 'packages' ? parts.slice(0, 2).join('/') : (parts[0] ?? '');
}

function reachedFolder(file: string, target: string): string | undefined {
  if (!target.startsWith('.')) return undefined;
  return ownFolder(normalize(join(dirname(file), target)));
}
