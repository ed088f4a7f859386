// Validates all untrusted SQL: from the shell, from app pages and from agents.
import { skipSqlBlanks, sqlWordAt } from '../sql-text.ts';

interface SqlVerdict {
  valid: boolean;
  error?: string;
}

const forbiddenOperations = ['ATTACH', 'DETACH'];
const allowedPragmas = ['table_info', 'table_list'];
const blockedWords =
  /\b(?:ATTACH|DETACH|LOAD_EXTENSION)\b|\bPRAGMA\s+(?!\s|(?:table_info|table_list)\b)/i;

/** Rejects statements that access another file or reconfigure the database. */
export function validateSql(sql: unknown): SqlVerdict {
  if (typeof sql !== 'string' || sql === '') return refuse('SQL statement is required');
  if (sql.trim() === '') return refuse('SQL statement is empty');
  const forbidden = findForbidden(sql);
  return forbidden ? refuse(forbidden) : { valid: true };
}

/**
 * The stricter check for an app's own database, which also inspects keywords inside the statement.
 */
export function validateAppDatabaseSql(sql: string): SqlVerdict {
  if (blockedWords.test(sql) || findForbidden(sql)) {
    return refuse('SQL statement contains blocked keywords (ATTACH/DETACH/LOAD_EXTENSION)');
  }
  return { valid: true };
}

// The first keyword determines the statement type, but whitespace, comments, semicolons and EXPLAIN
// may precede it.
function findForbidden(sql: string): string | undefined {
  let at = skipSqlBlanks(sql);
  let word = sqlWordAt(sql, at);
  while (['EXPLAIN', 'QUERY', 'PLAN'].includes(word)) {
    at = skipSqlBlanks(sql, at + word.length);
    word = sqlWordAt(sql, at);
  }
  if (forbiddenOperations.includes(word)) return `Forbidden SQL operation: ${word}`;
  // VACUUM INTO writes a copy to an arbitrary path.
  if (word === 'VACUUM' && /\bINTO\b/i.test(sql)) return 'Forbidden SQL operation: VACUUM INTO';
  if (word !== 'PRAGMA') return undefined;
  const pragma = readPragmaName(sql, at + word.length);
  return allowedPragmas.includes(pragma) ? undefined : `Forbidden PRAGMA: ${pragma}`;
}

/** The pragma name without its schema prefix and quotes. */
function readPragmaName(sql: string, from: number): string {
  const first = readName(sql, from);
  const { name } = sql[first.end] === '.' ? readName(sql, first.end + 1) : first;
  return name.toLowerCase();
}

function readName(sql: string, from: number): { name: string; end: number } {
  const at = skipSqlBlanks(sql, from);
  const quotes = /["'`[]/.test(sql.charAt(at)) ? 1 : 0;
  const name = sqlWordAt(sql, at + quotes);
  return { name, end: skipSqlBlanks(sql, at + name.length + 2 * quotes) };
}

function refuse(error: string): SqlVerdict {
  return { valid: false, error };
}
