import { expect, test } from 'vitest';
import { extractLocalPathCandidates } from './local-paths.ts';

test('paths are found as each system writes them', () => {
  const cases: [text: string, paths: string[]][] = [
    ['Use “/Users/me/My Docs/spec.pdf”', ['/Users/me/My Docs/spec.pdf']],
    ['Import /home/ann/Umsätze.csv please', ['/home/ann/Umsätze.csv']],
    ['看 C:\\Users\\ann\\bank.csv', ['C:\\Users\\ann\\bank.csv']],
    ['"D:\\My Files\\a.xlsx" or d:/b.csv', ['D:\\My Files\\a.xlsx', 'd:/b.csv']],
    ['see https://a.example/home/x and src/home/y, either/or', []],
  ];
  for (const [text, paths] of cases) expect(extractLocalPathCandidates(text), text).toEqual(paths);
});
