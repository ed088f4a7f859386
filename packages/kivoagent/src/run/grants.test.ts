import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { Grants } from './grants.ts';

test('a withdrawn permission is gone for good, and those of other apps stay', () => {
  const folder = mkdtempSync(join(tmpdir(), 'grants-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const grants = new Grants(folder);
  for (const appId of ['notes', 'timer'])
    for (const path of ['/a', '/b']) grants.add('always', appId, 'read_path', path);
  grants.add('session', 'notes', 'read_path', '/c');
  grants.withdraw('notes', '/a');
  expect([grants.list('notes'), grants.isGranted('notes', 'read_path', '/c')]).toEqual([
    ['/b'],
    true,
  ]);
  grants.withdraw('notes');
  expect(grants.isGranted('notes', 'read_path', '/c')).toBe(false);
  const restarted = new Grants(folder);
  expect([restarted.list('notes'), restarted.list('timer')]).toEqual([[], ['/a', '/b']]);
});
