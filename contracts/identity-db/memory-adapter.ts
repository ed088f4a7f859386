// Supports only the statements that the identity database uses; any other throws with its SQL.
import type { DnaAdapter, DnaHandle, DnaRow } from './adapter.ts';

interface Table {
  primaryKey: string | undefined;
  rows: DnaRow[];
}
type Database = Map<string, Table>;

/** Keyed by path and shared by all adapters. */
const databases = new Map<string, Database>();

export function createMemoryDnaAdapter(): DnaAdapter {
  const databaseOf = new WeakMap<DnaHandle, Database>();
  return {
    exists: (path) => databases.has(path),
    open: (path) => {
      const database = databases.get(path) ?? new Map();
      databases.set(path, database);
      const handle = new MemoryHandle(database);
      databaseOf.set(handle, database);
      return handle;
    },
    remove: (path) => void databases.delete(path),
    withTxn: (handle, _mode, work) => {
      const database = databaseOf.get(handle);
      if (!database) throw new Error('handle not bound to db');
      const before = structuredClone(database);
      try {
        return work();
      } catch (error) {
        database.clear();
        for (const [name, table] of before) database.set(name, table);
        throw error;
      }
    },
    isLockedError: () => false,
    isCorruptError: (error) => error instanceof Error && /corrupt|malformed/i.test(error.message),
  };
}

const createPattern = /^CREATE TABLE (?:IF NOT EXISTS )?(\w+) ?\((.*)\)(?: WITHOUT ROWID)?$/i;
const insertPattern = /^INSERT INTO (\w+) ?\((.*?)\) VALUES ?\((.*)\)$/i;
const updatePattern = /^UPDATE (\w+) SET (.*?)(?: WHERE (.*))?$/i;
const deletePattern = /^DELETE FROM (\w+) WHERE (\w+) ?= ?\?$/i;
const selectPattern =
  /^SELECT (.*?) FROM (\w+)(?: WHERE (.*?))?(?: ORDER BY (.*?))?(?: LIMIT (\d+))?$/i;

class MemoryHandle implements DnaHandle {
  readonly #database: Database;
  #isClosed = false;

  constructor(database: Database) {
    this.#database = database;
  }

  exec(sql: string, parameters: readonly unknown[] = []): void {
    const statement = this.#read(sql);
    const create = createPattern.exec(statement);
    const insert = insertPattern.exec(statement);
    const update = updatePattern.exec(statement);
    const remove = deletePattern.exec(statement);
    if (create) this.#create(create);
    else if (insert) this.#insert(insert, parameters);
    else if (update) this.#update(update, parameters);
    else if (remove) this.#delete(remove, parameters);
    else throw new Error(`unsupported SQL: ${statement}`);
  }

  all(sql: string, parameters: readonly unknown[] = []): DnaRow[] {
    const query = this.#read(sql);
    const [, columns = '', name, condition, ordering = '', limit] = selectPattern.exec(query) ?? [];
    if (!name) throw new Error(`unsupported SELECT: ${query}`);
    let rows = this.#table(name).rows.filter(readCondition(condition, parameters));
    const [, sorted, direction] = /^(\w+) (ASC|DESC)$/i.exec(ordering) ?? [];
    if (sorted) {
      const sign = direction?.toUpperCase() === 'DESC' ? -1 : 1;
      rows.sort((a, b) => sign * compareTexts(String(a[sorted]), String(b[sorted])));
    }
    if (limit) rows = rows.slice(0, Number(limit));
    const wanted = splitList(columns);
    if (columns === '*') return rows.map((row) => ({ ...row }));
    return rows.map((row) => Object.fromEntries(wanted.map((column) => [column, row[column]])));
  }

  get(sql: string, parameters: readonly unknown[] = []): DnaRow | undefined {
    return this.all(sql, parameters)[0];
  }

  close(): void {
    this.#isClosed = true;
  }

  #read(sql: string): string {
    if (this.#isClosed) throw new Error('handle closed');
    return sql.replace(/\s+/g, ' ').trim().replace(/ ?;$/, '');
  }

  #table(name: string): Table {
    const table = this.#database.get(name);
    if (!table) throw new Error(`no such table: ${name}`);
    return table;
  }

  #create([, name = '', definition = '']: string[]): void {
    if (this.#database.has(name)) return;
    const key = splitList(definition).findLast((column) => /PRIMARY\s+KEY/i.test(column));
    this.#database.set(name, { primaryKey: key?.split(' ')[0], rows: [] });
  }

  #insert(
    [, name = '', columns = '', values = '']: string[],
    parameters: readonly unknown[],
  ): void {
    const given = parameters.values();
    const literals = splitList(values);
    const row = Object.fromEntries(
      splitList(columns).map((column, index) => [column, readValue(literals[index], given)]),
    );
    const { primaryKey, rows } = this.#table(name);
    if (primaryKey && rows.some((other) => other[primaryKey] === row[primaryKey])) {
      throw new Error(`UNIQUE constraint failed: ${name}.${primaryKey}`);
    }
    rows.push(row);
  }

  #update(
    [, name = '', assignments = '', condition]: (string | undefined)[],
    parameters: readonly unknown[],
  ): void {
    const { rows } = this.#table(name);
    const given = parameters.values();
    const changes = splitList(assignments).map((assignment) => readAssignment(assignment, given));
    const matches = readCondition(condition, [...given]);
    for (const row of rows.filter(matches)) for (const change of changes) change(row);
  }

  #delete([, name = '', column = '']: string[], parameters: readonly unknown[]): void {
    const table = this.#table(name);
    table.rows = table.rows.filter((row) => row[column] !== parameters[0]);
  }
}

function splitList(text: string): string[] {
  return text.split(',').map((part) => part.trim());
}

function readValue(text: string | undefined, parameters: Iterator<unknown>): unknown {
  if (text === '?') return parameters.next().value;
  if (text && /^-?\d+(?:\.\d+)?$/.test(text)) return Number(text);
  const quoted = /^'(.*)'$/.exec(text ?? '');
  if (!quoted) throw new Error(`unsupported literal: ${text}`);
  return quoted[1];
}

function readAssignment(text: string, parameters: Iterator<unknown>): (row: DnaRow) => void {
  const [, column, expression = ''] = /^(\w+) ?= ?(.*)$/.exec(text) ?? [];
  if (!column) throw new Error(`bad SET: ${text}`);
  if (expression === '?') {
    const { value } = parameters.next();
    return (row) => {
      row[column] = value;
    };
  }
  const [, counted] = /^(\w+) ?\+ ?1$/.exec(expression) ?? [];
  if (!counted) throw new Error(`unsupported SET expr: ${expression}`);
  return (row) => {
    row[column] = Number(row[counted]) + 1;
  };
}

function readCondition(
  text: string | undefined,
  parameters: readonly unknown[],
): (row: DnaRow) => boolean {
  if (text === undefined) return () => true;
  const [, column, value] = /^(\w+) ?= ?(\?|-?\d+)$/.exec(text) ?? [];
  if (!column) throw new Error(`bad WHERE: ${text}`);
  const wanted = value === '?' ? parameters[0] : Number(value);
  return (row) => row[column] === wanted;
}

function compareTexts(a: string, b: string): number {
  return a < b ? -1 : Number(a > b);
}
