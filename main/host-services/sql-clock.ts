// SQLite always asks the system for the time. A test that moves an app's clock needs another answer.
import { DatabaseSync, type SQLInputValue } from 'node:sqlite';

/** Each date function, with the place of the time in its arguments. */
const functions = {
  date: 0,
  time: 0,
  datetime: 0,
  julianday: 0,
  unixepoch: 0,
  strftime: 1,
  current_date: 0,
  current_time: 0,
  current_timestamp: 0,
};
const keywords: Record<string, string> = {
  current_date: 'date',
  current_time: 'time',
  current_timestamp: 'datetime',
};

const clocks = new WeakMap<DatabaseSync, { now: number }>();

/** From now on, 'now' is this time in milliseconds for the database's date functions. */
export function setSqlClock(database: DatabaseSync, now: number): void {
  const clock = clocks.get(database);
  if (clock) {
    clock.now = now;
    return;
  }
  const added = { now };
  clocks.set(database, added);
  const original = new DatabaseSync(':memory:');
  const options = { varargs: true, deterministic: true };
  for (const [name, place] of Object.entries(functions)) {
    database.function(name, options, (...args: SQLInputValue[]) => {
      const isNow = args.length <= place || /^now$/i.test(String(args[place]));
      if (isNow) args[place] = new Date(added.now).toISOString().slice(0, -1);
      const marks = args.map(() => '?').join();
      const sql = `SELECT ${keywords[name] ?? name}(${marks}) AS value`;
      return original.prepare(sql).get(...args)?.value ?? null;
    });
  }
}
