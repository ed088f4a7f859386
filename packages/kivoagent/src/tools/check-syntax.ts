// Checks an app for syntax errors in scripts and JSON, and for references to missing files.
import { existsSync, statSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { parse } from 'acorn';
import { z } from 'zod';
import { findFiles } from './file-search.ts';
import { locate, mainChatId, mayRead } from './places.ts';
import { defineTool, failed, shorten } from './tool.ts';

const maxFileBytes = 2_000_000;

export const syntaxTool = defineTool({
  name: 'check_syntax',
  description:
    'Checks a whole app, or one file of it: scripts, JSON, pages, the manifest and missing files.',
  phase: 'verifying',
  input: z.object({ path: z.string().default('.') }),
  async run({ path }, call) {
    const place = await locate(path, call);
    if (!mayRead(place, call)) return failed(`${path} lies outside the app.`);
    const target = place.absolutePath;
    const found = statSync(target, { throwIfNoEntry: false });
    if (!found) return failed(`There is no file ${path}.`);
    const dir = found.isFile() ? dirname(target) : target;
    const matches = (file: string) =>
      /\.(?:m?js|json|html?)$/.test(file) && (found.isDirectory() || file === basename(target));
    const { files } = await findFiles(dir, { limit: 500, matches });
    const checked = files.filter(({ size }) => size <= maxFileBytes);
    const errors: string[] = [];
    for (const file of checked) {
      const text = await readFile(join(dir, file.path), 'utf8');
      errors.push(...errorsOf(file.path, text, dir));
    }
    // Package validation only applies when the whole app is checked.
    const isApp = place.app?.relativePath === '' && place.app.appId !== mainChatId;
    if (isApp) errors.push(...((await call.host.findAppErrors?.(target)) ?? []));
    if (errors.length > 0) return failed(shorten(errors.join('\n')));
    if (checked.length === 0) {
      return failed(`Nothing was checked: ${path} has no script, JSON or HTML file of up to 2 MB.`);
    }
    return `No errors in ${checked.map((file) => file.path).join(', ')}.`;
  },
});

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

function pageScriptErrors(path: string, page: string): string[] {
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
