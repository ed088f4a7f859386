import { posix } from 'node:path';
import { expect, test } from 'vitest';
import { expandBraces, matchesGlob } from './globs.ts';

test('patterns match as in Node, but none takes long', () => {
  const paths = ['a.js', 'lib/a.js', 'lib/b/c.css', 'lib/.hidden', 'ab', 'x{y}', 'lib'];
  const globs = ['**/*', '*', '*.js', 'lib/**', 'lib/*', '**/*.{js,css}', 'lib/{a.js,b/{c,d}.css}'];
  globs.push('a?', 'x{y}', '**/.hidden', 'lib/**/c.css', 'a*b', '**/b/**', 'l*/**/*.css');
  for (const glob of globs) {
    for (const path of paths) {
      expect(matchesGlob(path, glob), `${path} ${glob}`).toBe(posix.matchesGlob(path, glob));
    }
  }
  const startedAt = process.cpuUsage();
  const slow = ['{a,b}'.repeat(24), `${'*a'.repeat(50)}b`, `${'**/a/'.repeat(50)}b`];
  for (const glob of slow) expect(matchesGlob('a'.repeat(5000), glob)).toBe(false);
  expect(process.cpuUsage(startedAt).user / 1000).toBeLessThan(1000);
  expect([expandBraces('{a,b}'.repeat(6))?.length, expandBraces('{a,b}'.repeat(7))]).toEqual([
    64,
    undefined,
  ]);
});
