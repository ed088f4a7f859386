import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { openDatabase } from './open-database.ts';

test('a database of an earlier version gets the new columns and keeps its rows', () => {
  const path = join(mkdtempSync(join(tmpdir(), 'open-database-')), 'notes.db');
  const earlier = openDatabase(path, 'CREATE TABLE IF NOT EXISTS notes (id TEXT PRIMARY KEY);');
  earlier.exec("INSERT INTO notes VALUES ('a')");
  earlier.close();
  const schema = `CREATE TABLE IF NOT EXISTS notes (id TEXT PRIMARY KEY, author TEXT, title TEXT NOT NULL,
      size INTEGER NOT NULL, state TEXT NOT NULL DEFAULT 'new');
    CREATE INDEX IF NOT EXISTS notes_by_author ON notes (author);`;
  for (const id of ['b', 'c']) {
    using database = openDatabase(path, schema);
    database.prepare("INSERT INTO notes VALUES (?, 'Ann', 'Hello', 5, 'read')").run(id);
  }
  using database = openDatabase(path, schema);
  expect(database.prepare('SELECT * FROM notes ORDER BY id').all().map(Object.values)).toEqual([
    ['a', null, '', 0, 'new'],
    ['b', 'Ann', 'Hello', 5, 'read'],
    ['c', 'Ann', 'Hello', 5, 'read'],
  ]);
});
