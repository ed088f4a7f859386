// An app's query of one row, against a bare WebSocket round trip to a Node program that runs the same
// query. Ours also crosses into the bridge's isolated world, is encrypted and checked, and makes a
// second round trip to the process that holds the database.
// That second round trip makes it miss the goal. It stays: a running statement cannot be interrupted,
// so only a process of its own lets an endless query be killed without freezing the desktop.
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { openApp, writeApp } from '../testing/app-views.ts';
import { openDesktop } from '../testing/desktop-driver.ts';
import type { BenchmarkResult } from './compare.ts';
import { compareRoundTrips } from './round-trips.ts';

const appId = 'app.local.bench';
const setUp = [
  'CREATE TABLE notes (id INTEGER PRIMARY KEY, text TEXT)',
  "INSERT INTO notes VALUES (1, 'Buy milk')",
];
const query = 'SELECT * FROM notes WHERE id = ?';

export default async function measureBridge(): Promise<BenchmarkResult> {
  const desktop = await openDesktop();
  const plain = new DatabaseSync(join(desktop.home, 'plain.db'));
  try {
    plain.exec(`PRAGMA journal_mode = WAL; ${setUp.join(';')}`);
    for (const sql of setUp) await desktop.call('sqliteExec', appId, sql);
    writeApp(desktop, appId, { 'index.html': '<h1>Bench</h1>' }, { capabilities: ['database'] });
    await openApp(desktop, appId);
    const result = await compareRoundTrips({
      desktop,
      pageAddress: appId,
      // A refusal would be quicker, so it must fail the benchmark.
      request: `async () => (await kivostrell.db.query('${query}', [1])).rows[0].text`,
      answer: () => JSON.stringify({ rows: plain.prepare(query).all(1) }),
    });
    return { goal: 2, ...result };
  } finally {
    plain.close();
    await desktop.close();
  }
}
