// Finds what no browser could run before a person does: broken scripts and JSON, files that are not
// there.
import { existsSync, statSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { parse } from 'acorn';
import { z } from 'zod';
import { findFiles } from './file-search.ts';
import { locate, mainChatId, mayRead } from './places.ts';
import { defineTool, failed, shorten } from './tool.ts';

const largestFile = 2_000_000;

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
    const checked = files.filter(({ size }) => size <= largestFile);
    const faults: string[] = [];
    for (const file of checked) {
      const text = await readFile(join(dir, file.path), 'utf8');
      faults.push(...faultsOf(file.path, text, dir));
    }
    // The files of an app belong together only as a whole.
    const isApp = place.app?.relativePath === '' && place.app.appId !== mainChatId;
    if (isApp) faults.push(...((await call.host.findAppErrors?.(target)) ?? []));
    if (faults.length > 0) return failed(shorten(faults.join('\n')));
    return `No faults in ${checked.map((file) => file.path).join(', ') || 'no files'}.`;
  },
});

function faultsOf(path: string, text: string, dir: string): string[] {
  if (path.endsWith('.json')) return named(path, 1, jsonFault(text));
  if (/js$/.test(path)) return named(path, 1, scriptFault(text, ['module', 'script']));
  return [...pageScriptFaults(path, text), ...missingFiles(path, text, dir)];
}

interface Fault {
  message: string;
  /** From the start of the checked text, from 1. */
  line?: number;
}

const named = (path: string, firstLine: number, fault: Fault | undefined): string[] =>
  fault ? [`${path}:${firstLine + (fault.line ?? 1) - 1} ${fault.message}`] : [];

function jsonFault(text: string): Fault | undefined {
  try {
    JSON.parse(text);
    return undefined;
  } catch (error) {
    return { message: (error as Error).message };
  }
}

type SourceType = 'module' | 'script';

/** Nothing when one of the types can be read. */
function scriptFault(code: string, [type, ...others]: [SourceType, ...SourceType[]]) {
  try {
    parse(code, { ecmaVersion: 'latest', sourceType: type });
    return undefined;
  } catch (error) {
    const [other] = others;
    if (other && !scriptFault(code, [other])) return undefined;
    const { message, loc } = error as Error & { loc?: { line: number } };
    return { message: message.replace(/ \(\d+:\d+\)$/, ''), ...(loc && { line: loc.line }) };
  }
}

function pageScriptFaults(path: string, page: string): string[] {
  const faults: string[] = [];
  const opening = /<script\b([^<>]*)>/gi;
  const closing = /<\/script\s*>/gi;
  let line = 1;
  let counted = 0;
  for (let tag = opening.exec(page); tag; tag = opening.exec(page)) {
    closing.lastIndex = opening.lastIndex;
    const end = closing.exec(page)?.index;
    line += page.slice(counted, opening.lastIndex).split('\n').length - 1;
    counted = opening.lastIndex;
    if (end === undefined) return [...faults, `${path}:${line} This script has no end.`];
    const code = page.slice(opening.lastIndex, end);
    const type = /\btype\s*=\s*["']?([^\s"'>]+)/i.exec(tag[1] ?? '')?.[1] ?? '';
    if (/json|importmap/.test(type)) faults.push(...named(path, line, jsonFault(code)));
    else if (type === 'module') faults.push(...named(path, line, scriptFault(code, ['module'])));
    else if (/^$|javascript/.test(type)) {
      faults.push(...named(path, line, scriptFault(code, ['script'])));
    }
    opening.lastIndex = end;
  }
  return faults;
}

function missingFiles(path: string, page: string, dir: string): string[] {
  const references = page.matchAll(
    /<(?:script|link|img)\b[^<>]*?\s(?:src|href)\s*=\s*["']([^"'<>?#]+)/gi,
  );
  const names = new Set([...references].map(([, name = '']) => name));
  // Not the page's own: what has a scheme or starts at the root, and what a script puts together.
  const own = [...names].filter((name) => !/^(?:[a-z][a-z0-9+.-]*:|\/)|[${}%]/i.test(name));
  return own
    .filter((name) => !existsSync(join(dir, dirname(path), name)))
    .map((name) => `${path} names ${name}, which does not exist.`);
}
