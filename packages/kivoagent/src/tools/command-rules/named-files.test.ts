import { mkdirSync, mkdtempSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { cpuMsOf } from '../../../../../testing/cpu-time.ts';
import { filesIn, mayMatchOptions, newScriptsIn } from './named-files.ts';

test('a command names the files that its patterns stand for, and data in it is none', () => {
  const folder = mkdtempSync(join(tmpdir(), 'named-files-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  for (const name of ['a.pdf', 'b.docx', 'c.txt']) writeFileSync(join(folder, name), '');
  const namesIn = (line: string) =>
    filesIn(line, folder)
      .map(({ path }) => path.slice(folder.length + 1))
      .sort();
  expect(namesIn('show [ab].*')).toEqual(['a.pdf', 'b.docx']);
  mkdirSync(join(folder, 'sub'));
  writeFileSync(join(folder, 'sub/d.txt'), '');
  expect(namesIn('cd sub && show *.txt')).toEqual(['sub/d.txt']);
  writeFileSync(join(folder, 'sub/--expression=1e sh d.txt'), '');
  const readers = ['cd sub && sed -n 1p *', 'cd sub && sed -n 1p d.txt', 'sed -n 1p *.txt'];
  expect(readers.map((line) => mayMatchOptions(line, folder))).toEqual([true, false, false]);
  const staying = [
    'cd gone && show a; show *.txt',
    '(cd sub && show a); show *.txt',
    'cd sub && show a & show *.txt',
  ];
  expect(staying.filter((line) => !namesIn(line).includes('c.txt'))).toEqual([]);
  const startedAt = Date.now() - 60_000;
  utimesSync(join(folder, 'c.txt'), 0, 0);
  const scripts = ['zip all.zip *.txt', 'sh *.txt', 'show c.txt'].map((line) =>
    newScriptsIn(line, folder, startedAt),
  );
  expect(scripts.map(({ length }) => length)).toEqual([0, 1, 1]);
  writeFileSync(join(folder, 'chart.png'), 'PNG\0 Made with https://charts.test');
  const namesMaker = (line: string) => newScriptsIn(line, folder, 0).join().includes('charts.test');
  const lines = ['show chart.png', 'sh chart.png', 'sh < chart.png', 'cat chart.png | node'];
  expect(lines.map(namesMaker)).toEqual([false, true, true, true]);
  const rows = (count: number) => JSON.stringify(Array(count).fill({ price: 1, amount: 2 }));
  for (const data of [rows(16), 'a*'.repeat(50_000)]) {
    expect(cpuMsOf(() => expect(namesIn(`echo '${data}' > rows.json`)).toEqual([]))).toBeLessThan(
      1000,
    );
  }
});
