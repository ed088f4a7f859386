// Older versions kept an app's files directly in its container.

/** Anything else at a container's root belongs to the container: logs, visitors' data, … */
const appEntries = new Set([
  ...['index.html', 'manifest.json', 'manifest.v2.json', 'kivo.json', 'handlers.json'],
  ...['dna.json', 'dna.db', 'dna.db-wal', 'dna.db-shm', 'setup.json', 'devlog.json'],
  ...['code', 'spec', 'icons', 'data', 'uploads', 'cache', 'logs', 'assets'],
]);

/** Whether an entry at the root of a flat container belongs in the app's main copy. */
export const isFlatAppEntry = (name: string) => appEntries.has(name);
