// Finds the code that an app's entry page runs: its script elements and the modules they import.
import type { AnyNode } from 'acorn';
import { findRawTextEnd, readAttribute, type Tag, TagReader } from '../markup/tags.ts';
import { type PackageFileMap, textOfFile } from '../package/files.ts';
import { validateSharedLibs } from '../shared-libs/validate-shared-libs.ts';
import {
  isWindow,
  listTexts,
  memberName,
  type ParsedScript,
  parseScript,
  readText,
  type SourceType,
} from './parse-script.ts';

export interface PageManifest {
  entry: string;
  shared_libs?: unknown;
}

export interface StaticFinding {
  file: string;
  line: number;
  message: string;
  advice?: string;
}

export interface PageScript extends ParsedScript {
  file: string;
  /** The line of the file before the script's first. */
  lineOffset: number;
  /** Whether the app's author wrote it, rather than a library's. */
  isOwn: boolean;
}

export interface LoadedPage {
  files: PackageFileMap;
  file: string;
  /** The page with its scripts, styles and comments blanked out. */
  markup: string;
  scripts: PageScript[];
  /** False if the page also runs code that cannot be read here. Nothing is certain then. */
  isComplete: boolean;
  /** The paths or addresses of the scripts that none of the app's files provides. */
  unknownScripts: string[];
}

const SCRIPT_TYPES = /^(?:text|application)\/(?:java|ecma)script$/;
/** Languages that a library compiles in the page. */
const COMPILED_TYPES = /babel|jsx|tsx|typescript|coffee|python|^text\/py/;
/** Larger files are libraries, which would take seconds to analyse. */
const MAX_SCRIPT_LENGTH = 300_000;

/** The line of the script's file. */
export const lineOf = ({ code, lineOffset }: PageScript, node: AnyNode): number =>
  lineOffset + countBreaks(code.slice(0, node.start)) + 1;

export function loadPage(files: PackageFileMap, { entry, shared_libs }: PageManifest): LoadedPage {
  const html = textOfFile(files, entry) ?? '';
  const { markup, elements } = splitPage(html);
  const scripts: PageScript[] = [];
  const unknownScripts: string[] = [];
  const visited = new Set<string>();
  let isComplete = validateSharedLibs(shared_libs ?? []).custom.length === 0;

  const parse = (file: string, code: string, type: SourceType, lineOffset = 0): void => {
    const script = code.length > MAX_SCRIPT_LENGTH ? undefined : parseScript(code, type);
    if (!script) {
      isComplete = false;
      return;
    }
    const found = { ...script, file, lineOffset, isOwn: isOwnCode(file, code) };
    scripts.push(found);
    for (const path of listImports(found)) loadFile(path, 'module');
    if (loadsMoreCode(found)) isComplete = false;
  };
  const loadFile = (path: string, type: SourceType): void => {
    if (visited.has(path)) return;
    visited.add(path);
    if (!files.files.has(path)) unknownScripts.push(path);
    const code = textOfFile(files, path);
    if (code === undefined) isComplete = false;
    else parse(path, code, type);
  };

  for (const { tag, code, line } of elements) {
    const type = (readAttribute(html, tag, 'type') ?? '').trim().toLowerCase();
    const source = readAttribute(html, tag, 'src');
    if (COMPILED_TYPES.test(type)) isComplete = false;
    if (type && type !== 'module' && !SCRIPT_TYPES.test(type)) continue;
    const sourceType = type === 'module' ? 'module' : 'script';
    if (source === undefined) parse(entry, code, sourceType, line - 1);
    else loadFile(resolvePath(entry, source), sourceType);
  }
  return { files, file: entry, markup, scripts, isComplete, unknownScripts };
}

function splitPage(html: string) {
  const elements: { tag: Tag; code: string; line: number }[] = [];
  const reader = new TagReader(html, { skipsComments: true });
  let markup = '';
  let copied = 0;
  let line = 1;
  const blank = (text: string) => text.replace(/[^\n]/g, ' ');
  for (let tag = reader.next(); tag; tag = reader.next()) {
    if (tag.isClosing || !/^(?:script|style|textarea|title)$/.test(tag.name)) continue;
    const { name, end: start } = tag;
    const found = findRawTextEnd(html, name, start);
    const end = found < 0 ? html.length : found;
    const before = html.slice(copied, start);
    const code = html.slice(start, end);
    line += countBreaks(before);
    if (name === 'script') elements.push({ tag: { ...tag }, code, line });
    line += countBreaks(code);
    markup += before + blank(code);
    copied = end;
    reader.position = end;
  }
  markup += html.slice(copied);
  return { elements, markup: markup.replace(/<!--.*?(?:-->|$)/gs, blank) };
}

const countBreaks = (text: string) => text.split('\n').length - 1;

/** The app's path of a relative address. Any other address is returned as it is. */
export function resolvePath(from: string, address: string): string {
  const root = 'http://app/folder/';
  const { href } = URL.parse(address, root + from) ?? {};
  if (!href?.startsWith(root)) return address;
  const path = href.slice(root.length).replace(/[?#].*/, '');
  try {
    return decodeURI(path);
  } catch {
    // A stray "%" belongs to the name.
    return path;
  }
}

/** The modules of the app that a script imports. Packages have no relative path. */
function listImports({ file, nodes }: PageScript): string[] {
  return nodes.flatMap((node) => {
    if (!('source' in node) || !node.source || typeof node.source !== 'object') return [];
    const path = readText(node.source);
    return path && /^\..*(?<!\.json|\.css)$/.test(path) ? [resolvePath(file, path)] : [];
  });
}

function isOwnCode(file: string, code: string): boolean {
  const isLibrary = /(?:^|\/)(?:lib|libs|vendor|third[_-]party|node_modules|dist)\/|\.min\.m?js$/;
  return !isLibrary.test(file) && !/^\s*\/\*!/.test(code) && !/[^\n]{2000}/.test(code);
}

/** Whether a script may bring in code or globals that its own text doesn't show. */
const loadsMoreCode = (script: PageScript): boolean =>
  script.freeReferences.some(({ identifier: { name } }) => /^(?:eval|Function)$/.test(name)) ||
  listTexts(script).some(({ text }) => /^script$/i.test(text)) ||
  script.nodes.some((node) => {
    switch (node.type) {
      case 'WithStatement':
        return true;
      case 'ImportExpression':
        return readText(node.source) === undefined;
      // `window[name] = …`
      case 'AssignmentExpression': {
        const { left } = node;
        const isMember = left.type === 'MemberExpression' && isWindow(script, left.object);
        return isMember && memberName(left) === undefined;
      }
      // `Object.assign(window, helpers)` and `document.write(…)`
      case 'CallExpression': {
        const [target, ...sources] = node.arguments;
        const isOpaque = ({ type }: AnyNode) => type !== 'ObjectExpression';
        const method = memberName(node.callee);
        if (method === 'write' || method === 'writeln') return readName(node.callee) === 'document';
        return method === 'assign' && isWindow(script, target) && sources.some(isOpaque);
      }
      default:
        return false;
    }
  });

const readName = (callee: AnyNode) =>
  callee.type === 'MemberExpression' && callee.object.type === 'Identifier' && callee.object.name;
