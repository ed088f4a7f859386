// The notes, in the app's own database.

/** The bridge reports a failure as a value, so turn it into an exception. */
async function run(method, sql, parameters = []) {
  const reply = await kivostrell.db[method](sql, parameters);
  if (reply.__error) throw new Error(reply.message);
  return reply;
}

export function createTable() {
  return run(
    'exec',
    'CREATE TABLE IF NOT EXISTS notes (id TEXT PRIMARY KEY, body TEXT NOT NULL, editedAt INTEGER NOT NULL)',
  );
}

/** The beginnings of the notes that contain every word of the query, newest first. */
export async function findNotes(query) {
  const words = query.split(/\s+/).filter(Boolean);
  // LIKE knows the capital letters of every script, lower() only those of English.
  const matches = words.map(() => String.raw`AND body LIKE ? ESCAPE '\'`).join(' ');
  const patterns = words.map((word) => `%${word.replace(/[\\%_]/g, String.raw`\$&`)}%`);
  const sql = `SELECT id, substr(body, 1, 300) AS start, editedAt FROM notes WHERE 1 ${matches} ORDER BY editedAt DESC`;
  return (await run('query', sql, patterns)).rows;
}

export async function loadNote(id) {
  return (await run('query', 'SELECT * FROM notes WHERE id = ?', [id])).rows[0];
}

export function saveNote({ id, body, editedAt }) {
  return run('exec', 'INSERT OR REPLACE INTO notes VALUES (?, ?, ?)', [id, body, editedAt]);
}

export function deleteNote(id) {
  return run('exec', 'DELETE FROM notes WHERE id = ?', [id]);
}
