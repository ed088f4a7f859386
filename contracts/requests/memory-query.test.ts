import { expect, test } from 'vitest';
import { cpuMsOf } from '../../testing/cpu-time.ts';
import { validateMemoryAgentQuery } from './memory-query.ts';

test('only a flat SELECT over one exposed table passes', () => {
  const oneTable = /exactly one exposed table/;
  const cases: [string, RegExp | undefined][] = [
    ['SELECT * FROM l2_facts LIMIT 10', undefined],
    ["select f.title from main.l2_facts f where summary = 'drop (it); from x' limit 5;", undefined],
    ['SELECT * FROM l2_facts /* join */ ORDER BY title, summary LIMIT 200 OFFSET 9', undefined],
    ['DELETE FROM l2_facts', /Only single SELECT/],
    ['SELECT 1; SELECT 2', /Multiple/],
    ['SELECT * FROM l2_facts JOIN corrections LIMIT 1', /JOIN/],
    ['SELECT count(*) FROM l2_facts LIMIT 1', /Parentheses/],
    ['SELECT * FROM l2_facts -- LIMIT 1', /must include LIMIT/],
    ['SELECT * FROM l2_facts LIMIT 0', /between 1 and 200/],
    ['SELECT * FROM l2_facts LIMIT 5, 100000', /between 1 and 200/],
    ['SELECT * FROM l2_facts LIMIT 5 * 999', /between 1 and 200/],
    ['SELECT * FROM l2_facts, corrections LIMIT 5', oneTable],
    ["SELECT *, 'from l2_facts' FROM 'corrections' LIMIT 5", oneTable],
    ['SELECT * FROM l2_facts WHERE 1 IN memory_agent_schema_version LIMIT 5', oneTable],
    [`SELECT *, 'from l2_facts' FROM "corrections" LIMIT 5`, /Quoted names/],
    ['SELECT :from l2_facts, *, ?1from corrections LIMIT 5', /parameters/],
    ['SELECT * FROM other.l2_facts LIMIT 1', /^Schema "other" is not exposed/],
    ['SELECT * FROM Main.Sqlite_Master LIMIT 1', /^Table "main.sqlite_master" is not exposed/],
  ];
  for (const [sql, error] of cases) {
    expect(validateMemoryAgentQuery(sql), sql).toMatchObject(
      error ? { valid: false, error: expect.stringMatching(error) } : { valid: true },
    );
  }
});

test('an app cannot block the desktop with a query of many blanks', () => {
  const sql = `SELECT * FROM l2_facts${' '.repeat(100_000)}LIMIT 1 ;`;
  expect(cpuMsOf(() => validateMemoryAgentQuery(sql))).toBeLessThan(500);
});
