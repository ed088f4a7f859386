import { skipSqlBlanks, sqlWordAt } from '../../../contracts/sql-text.ts';

const blockedWords =
  /\b(?:ATTACH|DETACH|LOAD_EXTENSION)\b|\bPRAGMA\s+(?!\s|(?:table_info|table_list)\b)/i;
const readOnlyPragmas = ['TABLE_INFO', 'TABLE_LIST'];

/** Keeps the SQL of shell and apps inside the app's one database. Throws for the rest. */
export function assertSqlStaysInside(sql: string): void {
  if (blockedWords.test(sql) || leavesDatabase(sql)) {
    throw new Error('SQL statement contains blocked keywords (ATTACH/DETACH/LOAD_EXTENSION)');
  }
}

// The pattern above takes white space for the only thing between words; comments and quotes do too.
function leavesDatabase(sql: string): boolean {
  let at = skipSqlBlanks(sql);
  let word = sqlWordAt(sql, at);
  while (['EXPLAIN', 'QUERY', 'PLAN'].includes(word)) {
    at = skipSqlBlanks(sql, at + word.length);
    word = sqlWordAt(sql, at);
  }
  // Writes a copy to any path.
  if (word === 'VACUUM') return /\bINTO\b/i.test(sql);
  if (word !== 'PRAGMA') return false;
  return !readOnlyPragmas.includes(sqlWordAt(sql, skipSqlBlanks(sql, at + word.length)));
}
