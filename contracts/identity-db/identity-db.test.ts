import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { type DnaAdapter, installDnaAdapter } from './adapter.ts';
import { createMemoryDnaAdapter } from './memory-adapter.ts';
import { applyDnaRegistryDelta, readDnaRegistry, writeDnaRegistry } from './registry.ts';
import { createBetterSqliteDnaAdapter } from './sqlite-adapter.ts';
import { type ToolSchemaIssue, validateToolInput, validateToolInputSchema } from './tool-schema.ts';

const folder = mkdtempSync(join(tmpdir(), 'identity-db-'));
afterAll(() => rmSync(folder, { recursive: true }));

const adapters: [string, DnaAdapter][] = [
  ['memory', createMemoryDnaAdapter()],
  ['sqlite', createBetterSqliteDnaAdapter()],
];
const identity = {
  id: 'app.local.notes',
  version: '1.0.0',
  lineage: 'l',
  name: "O'Neil; notes, all",
  description: '',
  runtime: 'node',
  runtime_version: '20',
  created_at: '2026-01-01T00:00:00Z',
};
const tool = (tool_name: string, input_schema: unknown = { type: 'object' }, version = '1') => ({
  tool_name,
  description: 'd',
  input_schema: JSON.stringify(input_schema),
  version,
  added_at: 't',
});
const delta = (change: Partial<Parameters<typeof applyDnaRegistryDelta>[1]>) => ({
  added: [],
  removed: [],
  updated: [],
  ...change,
});
const refused = (error: object) => ({ ok: false, error: { retryable: false, ...error } });

test.each(adapters)('the registry keeps tools and revision together (%s)', (name, adapter) => {
  installDnaAdapter(adapter);
  const path = join(folder, `${name}.db`);
  expect(readDnaRegistry(path)).toEqual(refused({ code: 'E_DB_NOT_FOUND' }));
  expect(applyDnaRegistryDelta(path, delta({}))).toEqual(
    refused({ code: 'E_IO', reason: 'db_not_found' }),
  );
  expect(writeDnaRegistry(path, identity, [tool('a'), tool('a')])).toEqual(
    refused({ code: 'E_DUPLICATE_TOOL', tool_name: 'a' }),
  );
  expect(writeDnaRegistry(path, identity, [tool('b', { type: 'text' })])).toEqual(
    refused({ code: 'E_SCHEMA_VIOLATION', field: 'capabilities.b.input_schema' }),
  );
  expect(adapter.exists(path)).toBe(false);

  expect(writeDnaRegistry(path, identity, [tool('b'), tool('a')])).toEqual({ ok: true });
  expect(writeDnaRegistry(path, identity, [])).toEqual(
    refused({ code: 'E_IO', reason: 'db_exists' }),
  );
  const first = {
    ok: true,
    identity,
    capabilities: [tool('a'), tool('b')],
    registry_meta: { registry_rev: 1, schema_version: 1 },
  };
  expect(readDnaRegistry(path)).toEqual(first);

  const clash = delta({ added: [tool('c'), tool('a')], removed: ['b'] });
  expect(applyDnaRegistryDelta(path, clash)).toEqual(
    refused({ code: 'E_DUPLICATE_TOOL', tool_name: 'a' }),
  );
  expect(readDnaRegistry(path)).toEqual(first);

  const change = delta({
    added: [tool('c')],
    removed: ['b', 'none'],
    updated: [tool('a', {}, '2'), tool('b')],
  });
  expect(applyDnaRegistryDelta(path, change)).toEqual({ ok: true, new_registry_rev: 2 });
  expect(readDnaRegistry(path)).toMatchObject({
    capabilities: [tool('a', {}, '2'), tool('c')],
    registry_meta: { registry_rev: 2 },
  });

  const database = adapter.open(path);
  database.exec('UPDATE registry_meta SET schema_version = ?', [9]);
  expect(readDnaRegistry(path)).toEqual(
    refused({ code: 'E_SCHEMA_MISMATCH', expected: 1, actual: 9 }),
  );
  database.exec('DELETE FROM registry_meta WHERE schema_version = ?', [9]);
  database.close();
  expect(readDnaRegistry(path)).toEqual(refused({ code: 'E_DB_CORRUPT' }));
  adapter.remove(path);
  expect(adapter.exists(path)).toBe(false);
});

test('a change to a locked database fails with a retryable error', () => {
  const adapter = createBetterSqliteDnaAdapter();
  installDnaAdapter(adapter);
  const path = join(folder, 'locked.db');
  writeDnaRegistry(path, identity, []);
  const other = adapter.open(path);
  other.exec('BEGIN IMMEDIATE');
  expect(applyDnaRegistryDelta(path, delta({}))).toEqual({
    ok: false,
    error: { code: 'E_DB_LOCKED', retryable: true },
  });
  other.close();
});

test('the in-memory adapter names the statement it does not support', () => {
  const database = createMemoryDnaAdapter().open('m');
  database.exec('CREATE TABLE t (n INTEGER,\n id TEXT PRIMARY KEY)');
  database.exec("INSERT INTO t (id, n) VALUES ('a', 5)");
  database.exec('UPDATE t SET id = ?, n = n + 1 WHERE id = ?', ['b', 'a']);
  expect(database.all('SELECT n, id FROM t WHERE n = 6 ORDER BY id DESC LIMIT 1')).toEqual([
    { n: 6, id: 'b' },
  ]);
  const cases = {
    "INSERT INTO t (id, n) VALUES ('b', 1)": 'UNIQUE constraint failed: t.id',
    "INSERT INTO t (id, n) VALUES ('a, b', 1)": "unsupported literal: 'a",
    'UPDATE t SET n = 1': 'unsupported SET expr: 1',
    'DELETE FROM t': 'unsupported SQL: DELETE FROM t',
    'DELETE FROM u WHERE a = ?': 'no such table: u',
  };
  for (const [sql, error] of Object.entries(cases)) expect(() => database.exec(sql)).toThrow(error);
  expect(() => database.all("SELECT * FROM t WHERE id = 'b'")).toThrow("bad WHERE: id = 'b'");
  database.close();
  expect(() => database.all('SELECT * FROM t')).toThrow('handle closed');
});

test('a tool schema is limited to the supported subset of JSON Schema', () => {
  const cases: [unknown, string[]][] = [
    [{ type: ['string', 'null'], properties: { a: { enum: [1] } }, required: ['a'] }, []],
    [[], ['(root) schema must be a non-null object']],
    [
      { type: ['string', 'date'], required: 'a', items: [{}] },
      [
        '.type unsupported type union: ["string","date"]',
        '.required required must be array of strings',
        '.items schema must be a non-null object',
      ],
    ],
    [
      { type: 5, required: [1], properties: { x: { type: 'constructor' } } },
      [
        '.type type must be string or string[]',
        '.required required entries must be strings: 1',
        '.properties.x.type unsupported type: constructor',
      ],
    ],
  ];
  for (const [schema, expectedErrors] of cases) {
    expect(collectIssues((issues) => validateToolInputSchema(schema, '', issues))).toEqual(
      expectedErrors,
    );
  }
});

test('a value is validated against its schema', () => {
  const cases: [unknown, unknown, string[]][] = [
    [{ type: 'integer', minimum: 2 }, 1.5, ['(root) type mismatch: expected integer, got number']],
    [{ type: ['null', 'array'] }, {}, ['(root) type mismatch: expected null|array, got object']],
    [{ enum: [{ a: [1] }] }, { a: [1] }, []],
    [
      { enum: ['a'], maxLength: 1, pattern: '^a' },
      'bb',
      [
        '(root) value not in enum: ["a"]',
        ' string length 2 > maxLength 1',
        ' string does not match pattern /^a/',
      ],
    ],
    // A backtracking regex engine would never finish on this input.
    [{ pattern: '^(a+)+$' }, `${'a'.repeat(50)}b`, [' string does not match pattern /^(a+)+$/']],
    [{ multipleOf: 0.1, maximum: 1 }, 0.3, []],
    [{ multipleOf: 2 }, 3, [' value 3 not multipleOf 2']],
    [
      { items: { type: 'string' }, minItems: 3 },
      ['a', 1],
      [' array length 2 < minItems 3', '[1] type mismatch: expected string, got number'],
    ],
    [
      { properties: { a: {} }, required: ['toString'], additionalProperties: false },
      { a: 1, b: 2 },
      ['.toString required property missing: toString', '.b additional property not allowed: b'],
    ],
  ];
  for (const [schema, value, expectedErrors] of cases) {
    expect(collectIssues((issues) => validateToolInput(schema, value, '', issues))).toEqual(
      expectedErrors,
    );
  }
});

function collectIssues(check: (issues: ToolSchemaIssue[]) => void): string[] {
  const issues: ToolSchemaIssue[] = [];
  check(issues);
  return issues.map(({ field, message }) => `${field} ${message}`);
}
