import { expect, test } from 'vitest';
import { isPackagePath } from './paths.ts';

test('a package path names a file inside the package on every system', () => {
  for (const path of ['a', 'a/b.js', '..a/b..', '.../x', 'é/ü']) {
    expect(isPackagePath(path), path).toBe(true);
  }
  const outside = ['', '/a', 'a/', 'a//b', './a', 'a/.', '../a', 'a/../b', 'a\\b', 'C:a', 'a\0', 7];
  for (const path of outside) expect(isPackagePath(path), String(path)).toBe(false);
});
