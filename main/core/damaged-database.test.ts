import { join } from 'node:path';
import { openDatabase } from '@kivostrell/node-kit/open-database';
import { expect, test } from 'vitest';
import { useTemporaryUserData } from '../../testing/user-data.ts';
import { openOrReplace } from './damaged-database.ts';

test('a column that an older database cannot get costs nobody their data', async () => {
  const path = join(await useTemporaryUserData(), 'notes.db');
  const open = (columns: string) =>
    openOrReplace(path, () => openDatabase(path, `CREATE TABLE IF NOT EXISTS notes (${columns})`));
  const earlier = open('id TEXT');
  earlier.exec("INSERT INTO notes VALUES ('a')");
  earlier.close();
  expect(() => open('id TEXT, written_at TEXT DEFAULT CURRENT_TIMESTAMP')).toThrow('written_at');
  using database = open('id TEXT');
  expect(database.prepare('SELECT id FROM notes').all()).toEqual([{ id: 'a' }]);
});
