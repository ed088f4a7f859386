import { expect, test } from 'vitest';
import { readSedScript } from './sed-script.ts';

test('only scripts that print, delete and replace text are understood, in every version of sed', () => {
  const understood = [
    ['-n', '1,20p', 'a.txt'],
    ['s/<[^>]*>//g; /^[[:space:]]*$/d'],
    ['-nE', '-e', '/price/,/total/p', '-e', 's|.*href="([^"]+)".*|\\1|p'],
  ];
  const others = [
    ['-i', 's/a/b/', 'a.txt'],
    ['1e rm a.txt'],
    ['s/a/b/e'],
    ['s/a/b/w out'],
    ['-n', '1p', '--expression=1e rm a.txt'],
    ['s/[/]x/;s/w out/p/'],
    ['s/[[:alpha:]/]x/;s/w out/p/'],
    ['/[[:alpha:]/]w out/p'],
    ['r notes.txt'],
  ];
  expect(understood.filter((args) => !readSedScript(args))).toEqual([]);
  expect(others.filter((args) => readSedScript(args))).toEqual([]);
});
