import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { gunzipSync } from 'node:zlib';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createSystemLogWriter } from './system-log.ts';

let dir: string;
beforeEach(() => {
  dir = mkdtempSync(join(tmpdir(), 'system-log-'));
});
afterEach(() => {
  vi.restoreAllMocks();
  rmSync(dir, { recursive: true });
});

test('a stream keeps one active file and one archive, and never splits a line', () => {
  const folder = join(dir, 'a', 'b');
  const writer = createSystemLogWriter({ name: 'stream', dir: folder, maxBytes: 200 });
  const lines = ['1', '2', '3', '4'].map((digit) => digit.repeat(60));
  for (const line of lines.slice(0, 3)) writer.append(line);
  expect(writer.size()).toBe(183);
  expect(readdirSync(folder)).toEqual(['stream.jsonl']);

  writer.append(`${lines[3]}\n`);
  expect(gunzipSync(readFileSync(writer.archivePath())).toString()).toBe(
    `${lines.slice(0, 3).join('\n')}\n`,
  );
  expect(readFileSync(writer.activePath(), 'utf8')).toBe(`${lines[3]}\n`);
  expect(writer.size()).toBe(61);

  // After a restart the size is taken from the disk; a line longer than the limit is not split.
  const next = createSystemLogWriter({ name: 'stream', dir: folder, maxBytes: 100 });
  next.append('x'.repeat(300));
  expect(gunzipSync(readFileSync(next.archivePath())).toString()).toBe(`${lines[3]}\n`);
  expect(next.size()).toBe(301);
  expect(readdirSync(folder).sort()).toEqual(['stream.1.gz', 'stream.jsonl']);
});

test('invalid options throw; later errors only warn', () => {
  for (const name of ['bad/name', '..', '']) {
    expect(() => createSystemLogWriter({ name, dir }), name).toThrow('invalid name');
  }
  for (const maxBytes of [0, -1, Number.NaN, Number.POSITIVE_INFINITY]) {
    expect(() => createSystemLogWriter({ name: 'a', dir, maxBytes })).toThrow('invalid maxBytes');
  }
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const circular: { self?: object } = {};
  circular.self = circular;
  createSystemLogWriter({ name: 'a', dir }).appendJson(circular);
  expect(readdirSync(dir)).toEqual([]);
  createSystemLogWriter({ name: 'a', dir: '/dev/null/no-folder' }).append('lost');
  expect(warn.mock.calls.map(([text]) => String(text).replace(/failed:.*/s, ''))).toEqual([
    '[system-writer:a] stringify ',
    '[system-writer:a] append ',
  ]);
});
