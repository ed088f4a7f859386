import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import type { DatabaseSync, SQLInputValue } from 'node:sqlite';
import { openDatabase } from '@kivostrell/node-kit/open-database';

type Columns = Record<string, SQLInputValue | undefined>;

/** One SQLite file in the `runtime` folder. In its rows, NULL and undefined stand for each other. */
export class RuntimeDatabase {
  readonly #database: DatabaseSync;

  constructor(userDataDir: string, fileName: string, schema: string) {
    const folder = join(userDataDir, 'runtime');
    mkdirSync(folder, { recursive: true });
    this.#database = openDatabase(join(folder, fileName), `PRAGMA journal_mode = WAL; ${schema}`);
  }

  /** The first column of `fixed` is the primary key. An existing row takes only `changing`. */
  upsert(table: string, fixed: Columns, changing: Columns): void {
    const row = { ...fixed, ...changing };
    const columns = Object.keys(row);
    const updates = Object.keys(changing).map((column) => `${column} = excluded.${column}`);
    this.run(
      `INSERT INTO ${table} (${columns.join(', ')}) VALUES (${columns.map(() => '?').join(', ')})
       ON CONFLICT (${columns[0]}) DO UPDATE SET ${updates.join(', ')}`,
      ...Object.values(row).map((value) => value ?? null),
    );
  }

  run(sql: string, ...values: SQLInputValue[]): void {
    this.#database.prepare(sql).run(...values);
  }

  all<Row>(sql: string, ...values: SQLInputValue[]): Row[] {
    const rows = this.#database.prepare(sql).all(...values);
    return rows.map(
      (row) => Object.fromEntries(Object.entries(row).filter(([, value]) => value !== null)) as Row,
    );
  }

  close(): void {
    this.#database.close();
  }
}
