/**
 * Answers a query as a database in which nothing is stored yet: without rows, except that a total
 * over all rows has one. For pages that run without a desktop, which show an app's first-run state.
 * Runs in the page: no imports or outer variables.
 */
export function queryEmptyDatabase(sql: unknown): { rows: object[] } {
  const text = String(sql);
  const isTotal =
    /^\s*select\s+(?:\w+\s*\(\s*)*(?:count|sum|total|avg|min|max)\s*\(/i.test(text) &&
    !/\bgroup\s+by\b/i.test(text);
  const zeros = new Proxy({}, { get: (_, name) => (typeof name === 'string' ? 0 : undefined) });
  return { rows: isTotal ? [zeros] : [] };
}
