import { expect, test } from 'vitest';
import { validateSql } from './sql.ts';

test('leading comments and keywords cannot disguise a forbidden statement', () => {
  const cases: [unknown, string | undefined][] = [
    [undefined, 'SQL statement is required'],
    ['   ', 'SQL statement is empty'],
    ["SELECT 'attach' -- ; pragma x", undefined],
    ['pragma main.table_info(t)', undefined],
    ["attach 'x' as y", 'Forbidden SQL operation: ATTACH'],
    ['/**/;-- a\n Detach y', 'Forbidden SQL operation: DETACH'],
    ["vacuum/**/into'x'", 'Forbidden SQL operation: VACUUM INTO'],
    ['PRAGMA   Journal_Mode = OFF', 'Forbidden PRAGMA: journal_mode'],
    ['EXPLAIN PRAGMA"main" . [writable_schema]', 'Forbidden PRAGMA: writable_schema'],
  ];
  for (const [sql, error] of cases) expect(validateSql(sql).error, `${sql}`).toBe(error);
});
