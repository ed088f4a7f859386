// The dialect in which apps may read the agent's memory: one flat SELECT over one exposed table.
// The rules look at tokens, so that literals and comments can neither trip nor satisfy them.
import { validateSql } from './sql.ts';

type MemoryQueryVerdict =
  { valid: true; normalizedSql: string; limit: number } | { valid: false; error: string };

const rowLimit = 200;
const exposedTables = [
  ...['l2_facts', 'l3_topics', 'l3_decisions', 'l3_learnings', 'l3_consult_threads'],
  ...['l3_constraints', 'l3_commitments', 'l3_timeline', 'app_domain_seed_manifest'],
];
const writingWords =
  'insert update delete replace create alter drop vacuum analyze reindex pragma begin commit rollback';
/** A text literal, a comment, a word or number, or any other character. */
const tokenPattern = /'(?:[^']|'')*'|--[^\n]*|\/\*[\s\S]*?(?:\*\/|$)|\w+|[^ \t\r\n]/g;
/** Anything else, such as a quoted name or a parameter, SQLite might split differently. */
const plainToken = /^(?:'[\s\S]*'|[a-z_]\w*|\d+|[-+*/%<>=!|&~,.])$/;
const notOneTable = 'Query must reference exactly one exposed table';

export function validateMemoryAgentQuery(sql: string): MemoryQueryVerdict {
  const isComment = (token: string) => /^(--|\/\*)/.test(token);
  const text = sql.replace(tokenPattern, (token) => (isComment(token) ? ' ' : token)).trim();
  // The lookbehind keeps long runs of blanks inside the query from taking quadratic time.
  const normalizedSql = text.replace(/(?<![;\s])[;\s]+$/, '');
  const tokens: string[] = normalizedSql.toLowerCase().match(tokenPattern) ?? [];
  const error =
    validateSql(text).error ??
    findShapeError(tokens) ??
    findLimitError(tokens) ??
    findTableError(tokens);
  if (error) return { valid: false, error };
  return { valid: true, normalizedSql, limit: Number(tokens[tokens.indexOf('limit') + 1]) };
}

function findShapeError(tokens: string[]): string | undefined {
  const has = (words: string) => words.split(' ').some((word) => tokens.includes(word));
  if (tokens[0] !== 'select')
    return 'Only single SELECT statements are allowed for memory-agent db';
  if (has(';')) return 'Multiple SQL statements are not allowed';
  if (has(writingWords)) return 'Only read-only SELECT queries are allowed';
  if (tokens.lastIndexOf('select') > 0) return 'Only a single top-level SELECT is allowed';
  if (has('join union except intersect with')) {
    return 'JOIN / UNION / EXCEPT / INTERSECT / WITH are not allowed';
  }
  if (has('( )')) return 'Parentheses are not allowed in memory-agent queries';
  if (has('json_each json_tree values')) {
    return 'Table-valued functions and VALUES clauses are not allowed';
  }
  if (tokens.every((token) => plainToken.test(token))) return undefined;
  return 'Quoted names and parameters are not allowed in memory-agent queries';
}

function findLimitError(tokens: string[]): string | undefined {
  const at = tokens.indexOf('limit');
  const [count = '', ...rest] = at < 0 ? [] : tokens.slice(at + 1);
  if (!/^\d+$/.test(count)) return `SELECT must include LIMIT (<= ${rowLimit})`;
  const isPlain = /^(offset \d+)?$/.test(rest.join(' '));
  const isInRange = Number(count) >= 1 && Number(count) <= rowLimit;
  return isPlain && isInRange ? undefined : `LIMIT must be between 1 and ${rowLimit}`;
}

function findTableError(tokens: string[]): string | undefined {
  const at = tokens.indexOf('from');
  // Without parentheses, only a table can follow IN.
  if (at < 0 || at !== tokens.lastIndexOf('from') || tokens.includes('in')) return notOneTable;
  const rest = tokens.slice(at + 1);
  const end = rest.findIndex((token) => ['where', 'group', 'order', 'limit'].includes(token));
  const clause = rest.slice(0, end).join(' ');
  const [, schema, table] = /^(?:(\w+) \. )?(\w+)(?: as)?(?: \w+)?$/.exec(clause) ?? [];
  if (!table) return notOneTable;
  const hidden = 'is not exposed by the memory-agent bridge';
  if (schema && schema !== 'main' && schema !== 'temp') return `Schema "${schema}" ${hidden}`;
  if (exposedTables.includes(table)) return undefined;
  return `Table "${schema ? `${schema}.` : ''}${table}" ${hidden}`;
}
