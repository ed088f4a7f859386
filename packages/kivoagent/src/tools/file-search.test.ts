import { mkdtempSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { listFolder, searchPath } from './file-operations.ts';

test('a search names what it has left out', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'search-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const files = { 'a.txt': 'An offer', 'Offer.docx': 'PK\0', 'big.csv': 'x'.repeat(2_000_001) };
  for (const [name, content] of Object.entries(files)) writeFileSync(join(folder, name), content);
  const search = (pattern: string, files?: string) =>
    searchPath(folder, pattern, files, new AbortController().signal);
  expect(await search('offer')).toMatch(
    /^a.txt:1: An offer\nNot searched: Offer.docx\..*\n.*big.csv/,
  );
  expect(await search('invoice', '*.docx')).toMatch(/^Nothing matches.\nNot searched: Offer.docx/);
  expect(await search('invoice', '*.txt')).toBe('Nothing matches.');
  // The log of a long conversation is named to the agent, and large.
  const big = searchPath(join(folder, 'big.csv'), 'x', undefined, new AbortController().signal);
  expect(await big).toMatch(/^big.csv:1: x+$/);
  const gone = join(folder, 'gone');
  expect(await searchPath(gone, 'a', undefined, new AbortController().signal)).toMatchObject({
    content: 'There is no such file or folder.',
  });
  const list = (name: string) => listFolder(join(folder, name), name);
  expect([await list('gone'), await list('Offer.docx')]).toEqual([
    'There is no folder gone.',
    'Offer.docx is no folder.',
  ]);
});

test('a folder of the user shows which file is the latest', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'search-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  writeFileSync(join(folder, 'scan.pdf'), '1234');
  utimesSync(join(folder, 'scan.pdf'), 0, new Date(2026, 4, 3, 17, 5));
  expect(await listFolder(folder, 'Scans', true)).toBe('scan.pdf  4 bytes, 2026-05-03 17:05');
});

test('a long line is shown where it matches', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'search-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  writeFileSync(
    join(folder, 'log.jsonl'),
    `  ${'a'.repeat(900)} the code is 4711${'b'.repeat(900)}`,
  );
  const found = await searchPath(folder, 'code is', undefined, new AbortController().signal);
  expect(found).toMatch(/^log.jsonl:1: …a{95} the code is 4711b{188}$/);
});
