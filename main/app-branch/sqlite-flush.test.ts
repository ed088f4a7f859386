import { existsSync, mkdirSync, mkdtempSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { checkpointSqliteWal, findAppSqliteFiles, preflushAppSqlite } from './sqlite-flush.ts';

let folder = '';
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'sqlite-flush-'));
});
afterEach(() => rmSync(folder, { recursive: true }));

test('databases are found down to three folders deep, outside trash and dependencies', async () => {
  const found = ['a b.sqlite', 'data/x.sqlite', '1/2/3/x.sqlite'];
  const skipped = ['1/2/3/4/x.sqlite', '.trash/x.sqlite', 'data/node_modules/x.sqlite', 'x.db'];
  for (const path of [...found, ...skipped]) {
    mkdirSync(dirname(join(folder, path)), { recursive: true });
    writeFileSync(join(folder, path), '');
  }
  const expected = found.map((path) => join(folder, path)).sort();
  expect((await findAppSqliteFiles(folder)).sort()).toEqual(expected);
  expect(await findAppSqliteFiles(join(folder, 'missing'))).toEqual([]);
});

test('a checkpoint waits for a reader without blocking the process, and truncates the log', async () => {
  const path = join(folder, 'notes.sqlite');
  const writer = new DatabaseSync(path);
  const reader = new DatabaseSync(path);
  try {
    writer.exec('PRAGMA journal_mode=WAL; CREATE TABLE notes (text)');
    reader.exec('BEGIN; SELECT * FROM notes');
    writer.exec("INSERT INTO notes VALUES ('kept')");

    const running = checkpointSqliteWal(path);
    setTimeout(() => reader.exec('COMMIT'), 20);
    expect((await running).walFramesReset).toBe(0);
    expect(statSync(`${path}-wal`).size).toBe(0);
  } finally {
    writer.close();
    reader.close();
  }
});

test('a corrupt database is reported and the others are still checkpointed', async () => {
  writeFileSync(
    join(folder, 'a.sqlite'),
    'not a database, but long enough to be read as one'.repeat(20),
  );
  new DatabaseSync(join(folder, 'b.sqlite')).close();
  const reports = await preflushAppSqlite(folder);
  expect(reports.map(({ outcome }) => outcome)).toEqual(
    expect.arrayContaining([
      { ok: false, error: 'file is not a database' },
      { ok: true, framesCheckpointed: 0, framesReset: 0 },
    ]),
  );
  await expect(checkpointSqliteWal(join(folder, 'missing.sqlite'))).rejects.toThrow(
    'unable to open',
  );
  expect(existsSync(join(folder, 'missing.sqlite'))).toBe(false);
});
