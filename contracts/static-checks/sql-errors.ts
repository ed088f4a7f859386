// Node only. Statements that the app's own tables refuse. SQLite judges them, in an empty database.
import { DatabaseSync } from 'node:sqlite';
import type { AnyNode } from 'acorn';
import { validateAppDatabaseSql } from '../requests/sql.ts';
import { type LoadedPage, lineOf, type PageScript, type StaticFinding } from './load-page.ts';
import { listTexts, memberName, resolveValue, UNKNOWN_PART } from './parse-script.ts';

interface Statement {
  script: PageScript;
  node: AnyNode;
  sql: string;
}

/** In capitals or without any: "Select a note from the list" is a text for the user. */
const statementStart =
  /^\s*(?:CREATE|ALTER|DROP|INSERT|REPLACE|UPDATE|DELETE|SELECT|WITH|create|alter|drop|insert|replace|update|delete|select|with)\s/;
const changesSchema = /^\s*(?:create|alter|drop)\s/i;
const addsColumn = /^\s*alter\s+table\s+\S+\s+add\s/i;
/** Its columns are listed, not taken from a query. */
const createsTable =
  /^\s*create\s+(?:virtual\s+)?table\s+(?:if\s+not\s+exists\s+)?["'`[]?(\w+)["'`\]]?\s*(?:\(|using\s)/i;
const onlyOptionalObjects = /^\s*create\s+(?:unique\s+)?(?:index|trigger|view)\s/i;

export function findSqlErrors({ scripts }: LoadedPage): StaticFinding[] {
  const statements = scripts.filter(({ isOwn }) => isOwn).flatMap(listStatements);
  const schema = statements.filter(({ sql }) => changesSchema.test(sql));
  using database = new DatabaseSync(':memory:');
  if (schema.length === 0 || !createSchema(database, schema)) return [];
  return statements
    .filter(({ sql }) => !changesSchema.test(sql) && !sql.includes(UNKNOWN_PART))
    .flatMap(({ script, node, sql }) => {
      const message = findRefusal(database, sql) ?? findMissingValues(script, node, sql);
      return message ? [{ file: script.file, line: lineOf(script, node), message }] : [];
    });
}

const listStatements = (script: PageScript): Statement[] =>
  listTexts(script)
    .filter(({ text }) => statementStart.test(text))
    .map(({ text, node }) => ({ script, node, sql: text }));

/** False if the tables can't be known for certain, as after a migration. */
function createSchema(database: DatabaseSync, schema: Statement[]): boolean {
  const tables = new Map<string, string>();
  for (const { sql } of schema) {
    const name = createsTable.exec(sql)?.[1]?.toLowerCase();
    const text = sql.replace(/\s+/g, ' ').trim();
    const isKnown = name ? (tables.get(name) ?? text) === text : addsColumn.test(sql);
    if (sql.includes(UNKNOWN_PART) || !validateAppDatabaseSql(sql).valid) return false;
    if (!isKnown && !onlyOptionalObjects.test(sql)) return false;
    if (name) tables.set(name, text);
  }
  const [creating, adding] = [createsTable, addsColumn].map((pattern) =>
    schema.filter(({ sql }) => pattern.test(sql)),
  );
  try {
    for (const { sql } of creating ?? []) database.exec(sql);
  } catch {
    // The browser test shows such an error at the start.
    return false;
  }
  for (const { sql } of adding ?? []) {
    try {
      database.exec(sql);
    } catch {
      // A column can be in the table's latest definition already.
    }
  }
  return true;
}

const wrongName = /^(?:no such column|table \S+ has no column named)/;

function findRefusal(database: DatabaseSync, sql: string): string | undefined {
  try {
    database.prepare(sql);
    return undefined;
  } catch (error) {
    const { message } = error as Error;
    return wrongName.test(message) ? `SQLite refuses a statement: ${message}` : undefined;
  }
}

/** Missing values are stored as null, without any error. */
function findMissingValues(script: PageScript, node: AnyNode, sql: string) {
  const call = script.parents.get(node);
  if (call?.type !== 'CallExpression' || call.arguments[0] !== node) return undefined;
  const values = call.arguments[1] && resolveValue(script, call.arguments[1]);
  const { callee } = call;
  const isBridgeCall =
    callee.type === 'MemberExpression' &&
    memberName(callee.object) === 'db' &&
    /^(?:exec|query)$/.test(memberName(callee) ?? '');
  if (!isBridgeCall || values?.type !== 'ArrayExpression') return undefined;
  if (values.elements.some((value) => value?.type === 'SpreadElement')) return undefined;
  const code = sql.replace(/'(?:[^']|'')*'|"[^"]*"|--.*|\/\*.*?(?:\*\/|$)/gs, '');
  // Numbered and named ones can repeat.
  if (/\?\d|[:@$]\w/.test(code)) return undefined;
  const count = code.split('?').length - 1;
  const given = values.elements.length;
  return count === given
    ? undefined
    : `The statement has ${count} placeholders, but gets ${given} values`;
}
