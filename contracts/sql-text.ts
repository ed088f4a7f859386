const blanks = /[\s;]*/y;
const word = /\w*/y;

/** The first position that is not whitespace, a comment or a semicolon. */
export function skipSqlBlanks(sql: string, from = 0): number {
  let at = from;
  for (;;) {
    const start = at;
    at = endOfMatch(blanks, sql, at);
    if (sql.startsWith('--', at)) at = endOf(sql, '\n', at);
    else if (sql.startsWith('/*', at)) at = endOf(sql, '*/', at + 2);
    if (at === start) return at;
  }
}

/** The word at this position in upper case; empty if there is none. */
export function sqlWordAt(sql: string, at: number): string {
  return sql.slice(at, endOfMatch(word, sql, at)).toUpperCase();
}

function endOfMatch(pattern: RegExp, sql: string, from: number): number {
  pattern.lastIndex = from;
  pattern.test(sql);
  return pattern.lastIndex;
}

function endOf(sql: string, mark: string, from: number): number {
  const found = sql.indexOf(mark, from);
  return found < 0 ? sql.length : found + mark.length;
}
