// Checks an app for syntax errors in scripts and JSON, and for references to missing files.
import { existsSync, statSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { parse } from 'acorn';
import { findFiles } from '../tools/file-search.ts';

const maxFileBytes = 2_000_000;

/** Checks one file, or a folder without its dot entries. `checked` names the files that were read. */
export async function findSyntaxErrors(target: string) {
  const isFile = statSync(target).isFile();
  const dir = isFile ? dirname(target) : target;
  const matches = (file: string) =>
    /\.(?:m?js|json|html?)$/.test(file) &&
    (isFile ? file === basename(target) : !/(^|\/)\./.test(file));
  const { files } = await findFiles(dir, { limit: 500, matches });
  const checked = files.filter(({ size }) => size <= maxFileBytes).map(({ path }) => path);
  const errors: string[] = [];
  for (const path of checked) {
    errors.push(...errorsOf(path, await readFile(join(dir, path), 'utf8'), dir));
  }
  return { errors, checked };
}

function errorsOf(path: string, text: string, dir: string): string[] {
  if (path.endsWith('.json')) return located(path, 1, jsonError(text));
  if (/js$/.test(path)) return located(path, 1, scriptError(text, ['module', 'script']));
  return [...pageScriptErrors(path, text), ...missingFiles(path, text, dir)];
}

interface SyntaxProblem {
  message: string;
  /** One-based, relative to the checked text. */
  line?: number;
}

const located = (path: string, firstLine: number, problem: SyntaxProblem | undefined): string[] =>
  problem ? [`${path}:${firstLine + (problem.line ?? 1) - 1} ${problem.message}`] : [];

function jsonError(text: string): SyntaxProblem | undefined {
  try {
    JSON.parse(text);
    return undefined;
  } catch (error) {
    return { message: (error as Error).message };
  }
}

type SourceType = 'module' | 'script';

/** Returns undefined if the code parses as any of the source types. */
function scriptError(code: string, [type, ...others]: [SourceType, ...SourceType[]]) {
  try {
    parse(code, { ecmaVersion: 'latest', sourceType: type });
    return undefined;
  } catch (error) {
    const [other] = others;
    if (other && !scriptError(code, [other])) return undefined;
    const { message, loc } = error as Error & { loc?: { line: number } };
    return { message: message.replace(/ \(\d+:\d+\)$/, ''), ...(loc && { line: loc.line }) };
  }
}

/** Parses the inline scripts of an HTML page. */
export function pageScriptErrors(path: string, page: string): string[] {
  const errors: string[] = [];
  const opening = /<script\b([^<>]*)>/gi;
  const closing = /<\/script\s*>/gi;
  let line = 1;
  let counted = 0;
  for (let tag = opening.exec(page); tag; tag = opening.exec(page)) {
    closing.lastIndex = opening.lastIndex;
    const end = closing.exec(page)?.index;
    line += page.slice(counted, opening.lastIndex).split('\n').length - 1;
    counted = opening.lastIndex;
    if (end === undefined) return [...errors, `${path}:${line} This script has no end.`];
    const code = page.slice(opening.lastIndex, end);
    const type = /\btype\s*=\s*["']?([^\s"'>]+)/i.exec(tag[1] ?? '')?.[1] ?? '';
    if (/json|importmap/.test(type)) errors.push(...located(path, line, jsonError(code)));
    else if (type === 'module') errors.push(...located(path, line, scriptError(code, ['module'])));
    else if (/^$|javascript/.test(type)) {
      errors.push(...located(path, line, scriptError(code, ['script'])));
    }
    opening.lastIndex = end;
  }
  return errors;
}

function missingFiles(path: string, page: string, dir: string): string[] {
  const references = page.matchAll(
    /<(?:script|link|img)\b[^<>]*?\s(?:src|href)\s*=\s*["']([^"'<>?#]+)/gi,
  );
  const names = new Set([...references].map(([, name = '']) => name));
  // Skip URLs, root-relative paths and template placeholders.
  const own = [...names].filter((name) => !/^(?:[a-z][a-z0-9+.-]*:|\/)|[${}%]/i.test(name));
  return own
    .filter((name) => !existsSync(join(dir, dirname(path), name)))
    .map((name) => `${path} names ${name}, which does not exist.`);
}
