// Opens our own SQLite databases, whose tables may be those of an earlier version.
import { DatabaseSync, type DatabaseSyncOptions } from 'node:sqlite';

const listColumns = `SELECT tables.name AS tableName, columns.*
  FROM sqlite_schema AS tables JOIN pragma_table_info(tables.name) AS columns
  WHERE tables.type = 'table'`;

/**
 * Runs the schema, which creates its tables `IF NOT EXISTS`. Older tables get the columns that they lack,
 * so a new column only has to be declared there. One that is unique, or whose default is no constant, would need
 * more. Closes the file if it fails.
 */
export function openDatabase(
  path: string,
  schema: string,
  options: DatabaseSyncOptions = {},
): DatabaseSync {
  const database = new DatabaseSync(path, options);
  try {
    addMissingColumns(database, schema);
    database.exec(schema);
    return database;
  } catch (error) {
    database.close();
    throw error;
  }
}

function addMissingColumns(database: DatabaseSync, schema: string): void {
  const tables = Map.groupBy(database.prepare(listColumns).all(), ({ tableName }) => tableName);
  if (tables.size === 0) return;
  using empty = new DatabaseSync(':memory:');
  empty.exec(schema);
  for (const column of empty.prepare(listColumns).all()) {
    const { tableName, name, type, notnull: isRequired, dflt_value: initial } = column;
    const present = tables.get(tableName);
    if (!present || present.some((one) => one.name === name)) continue;
    // The rows that are there need a value too.
    const otherwise = isRequired ? (type === 'TEXT' ? "''" : '0') : 'NULL';
    const constraint = isRequired ? 'NOT NULL' : '';
    const definition = `${name} ${type} ${constraint} DEFAULT ${initial ?? otherwise}`;
    try {
      database.exec(`ALTER TABLE ${tableName} ADD COLUMN ${definition}`);
    } catch (cause) {
      // SQLite's own error has the code of a foreign schema, for which callers replace the file.
      throw new Error(`${tableName} cannot get the column ${definition}`, { cause });
    }
  }
}
