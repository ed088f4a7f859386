// Scans an app's page and its scripts for code that escapes the sandbox, or that breaks the state
// runtime of app pages. Agents are given the labels, so keep them stable.
import type { AnyNode } from 'acorn';
import { readAttribute, TagReader } from '../markup/tags.ts';
import { messageOf } from '../message-of.ts';
import type { PackageFileMap } from '../package/files.ts';
import { nameBlockedCall } from './blocked-calls.ts';
import { type LoadedPage, lineOf, loadPage, type PageScript } from './load-page.ts';
import { isWindow, memberName, readConstantText, UNKNOWN_PART } from './parse-script.ts';

export interface Violation {
  label: string;
  count: number;
}

export interface PlacedViolation extends Violation {
  /** One of them, such as "code/app.js:12". */
  place: string;
}

/** An app with `code/` and `spec/` folders; the maps go from path to text. */
interface V2ScanInputs {
  html: string;
  codeFiles?: Record<string, string>;
  specFiles?: Record<string, string>;
}

const SCRIPT_LABELS = [
  'eval()',
  'new Function()',
  'window.open()',
  'window.location',
  'location.href',
  'location.assign()',
  'location.replace()',
  'let state redeclared',
  'var state redeclared',
  'const state redeclared',
  'mutateState redeclared',
  'QV redeclared',
] as const;
type ScriptLabel = (typeof SCRIPT_LABELS)[number];

const ALLOWED_FOLDERS = '(v2 allows only ./code/ ./assets/ ./icons/)';
const FORM_LABEL = '<form action="http..."> external submit';
const webAddress = /^https?:\/\//i;

const MULTI_LABELS = {
  rawStorage: 'raw localStorage for app state (R3) — use initState/mutateState',
  assignment: 'direct state.xxx = assignment (R2) — use mutateState()',
  script: `<script src=…> external/unsafe script ${ALLOWED_FOLDERS}`,
  stylesheet: `<link href=…> external/unsafe stylesheet ${ALLOWED_FOLDERS}`,
  outside: /^(?!\.?\.?\/?(?:code|icons|assets)\/)(?:https?:|\/|file:|data:)/i,
};
const PAGE_LABELS: typeof MULTI_LABELS = {
  rawStorage: `${MULTI_LABELS.rawStorage}; raw localStorage is only allowed for UI hints (theme, language, sidebar, viewMode, fontSize, etc.)`,
  assignment:
    'direct state.xxx = assignment (R2) — use `await mutateState({ key: value })` instead; direct assignment bypasses persistence and reactive updates',
  script: '<script src="http..."> external script',
  stylesheet: '<link href="http..."> external stylesheet',
  outside: webAddress,
};

export const scanViolations = (html: string): Violation[] =>
  scanApp(toFiles({ [PAGE]: html }), PAGE);

/** The same for a page with files. */
export function scanApp(files: PackageFileMap, entry: string): Violation[] {
  const found = findViolations(files, entry);
  const summary = found.length > 0 ? ` (${formatViolationSummary(found)})` : '';
  console.log(`[scan-violations] scanViolations: ${tally(found)} total hits${summary}`);
  return found.map(withoutPlace);
}

export function scanViolationsMulti({
  html,
  codeFiles = {},
  specFiles = {},
}: V2ScanInputs): Violation[] {
  const files = toFiles({ ...codeFiles, ...specFiles, [PAGE]: html });
  const found = findViolations(files, PAGE, MULTI_LABELS);
  console.log(`[scan-violations] scanViolationsMulti: ${tally(found)} hits`);
  return found.map(withoutPlace);
}

const PAGE = 'index.html';
const toFiles = (texts: Record<string, string>): PackageFileMap => ({
  files: new Map(Object.entries(texts).map(([path, content]) => [path, { kind: 'text', content }])),
});
const withoutPlace = ({ label, count }: PlacedViolation): Violation => ({ label, count });

const tally = (violations: Violation[]) =>
  `${violations.length} types, ${violations.reduce((sum, { count }) => sum + count, 0)}`;

export const formatViolationSummary = (violations: Violation[]): string =>
  violations.map(({ label, count }) => `${label} x${count}`).join(', ');

export const formatViolationLines = (violations: Violation[]): string =>
  violations.map(({ label, count }) => `- ${label} ×${count}`).join('\n');

interface Hit {
  label: string;
  place: string;
}

/** In the page and the scripts that it loads, without libraries: their authors can't be asked. */
export function findViolations(
  files: PackageFileMap,
  entry: string,
  labels = PAGE_LABELS,
): PlacedViolation[] {
  const page = loadPage(files, { entry });
  const scripts = page.scripts.filter(({ isOwn }) => isOwn);
  const hits = [
    ...findScriptHits(scripts),
    ...findRawStorage(scripts).map((place) => ({ label: labels.rawStorage, place })),
    ...findStateAssignments(scripts).map((place) => ({ label: labels.assignment, place })),
    ...findReferences(page, labels),
    ...findMalformedSpecs(files),
  ];
  return [...Map.groupBy(hits, ({ label }) => label)].map(([label, group]) => ({
    label,
    count: group.length,
    place: group[0]?.place ?? entry,
  }));
}

const placeOf = (script: PageScript, node: AnyNode) => `${script.file}:${lineOf(script, node)}`;

function findScriptHits(scripts: PageScript[]): Hit[] {
  const hits: (Hit & { label: ScriptLabel })[] = scripts.flatMap((script) =>
    script.nodes.flatMap((node) =>
      [nameBlockedCall(script, node), nameLocationUse(script, node), nameTakenGlobal(script, node)]
        .filter((label) => label !== undefined)
        .map((label) => ({ label, place: placeOf(script, node) })),
    ),
  );
  return SCRIPT_LABELS.flatMap((label) => hits.filter((hit) => hit.label === label));
}

/** Even reading it is refused: the address of an app's page means nothing. */
function nameLocationUse(script: PageScript, node: AnyNode): ScriptLabel | undefined {
  if (memberName(node) !== 'location' || node.type !== 'MemberExpression') return undefined;
  const isNamed = node.object.type === 'Identifier' && node.object.name === 'window';
  const parent = script.parents.get(node);
  const isUsed =
    (parent?.type === 'MemberExpression' && parent.object === node) ||
    (parent?.type === 'AssignmentExpression' && parent.left === node);
  return isNamed && isUsed && isWindow(script, node.object) ? 'window.location' : undefined;
}

/** Names of a module or a function are its own, and hide nothing from the rest of the page. */
function nameTakenGlobal(script: PageScript, node: AnyNode): ScriptLabel | undefined {
  const parent = script.parents.get(node);
  const statement = node.type === 'VariableDeclarator' ? parent : node;
  if (script.isModule || !statement || script.parents.get(statement)?.type !== 'Program')
    return undefined;
  if (node.type === 'FunctionDeclaration')
    return node.id?.name === 'mutateState' ? 'mutateState redeclared' : undefined;
  if (node.type !== 'VariableDeclarator' || parent?.type !== 'VariableDeclaration' || !node.init)
    return undefined;
  const name = node.id.type === 'Identifier' ? node.id.name : '';
  if (name === 'QV' && parent.kind === 'const') return 'QV redeclared';
  return SCRIPT_LABELS.find((label) => label === `${parent.kind} ${name} redeclared`);
}

/** For looks: keys that begin with "ui." or one of these words. */
const uiHintKey =
  /^(?:(?:theme|lang|language|locale|colormode|sidebar|viewmode|fontsize|darkmode)(?:$|[-:._])|ui[-:._])/i;
const isUiHint = (key: string | undefined) =>
  key !== undefined &&
  uiHintKey.test(key) &&
  (!key.includes(UNKNOWN_PART) || /^ui[-:._]/i.test(key));

/** Returns the places. A page that only reads or removes takes over what it has kept there before. */
function findRawStorage(scripts: PageScript[]): string[] {
  const uses = scripts.flatMap((script) =>
    script.nodes.flatMap((node) => {
      const use = readStorageUse(script, node);
      return use && !isUiHint(use.key) ? [{ ...use, place: placeOf(script, node) }] : [];
    }),
  );
  return uses.some(({ isWriting }) => isWriting) ? uses.map(({ place }) => place) : [];
}

function readStorageUse(
  script: PageScript,
  node: AnyNode,
): { key: string | undefined; isWriting: boolean } | undefined {
  const isStorage = (target: AnyNode): boolean =>
    target.type === 'Identifier'
      ? target.name === 'localStorage' && !script.variables.has(target)
      : target.type === 'MemberExpression' &&
        memberName(target) === 'localStorage' &&
        isWindow(script, target.object);
  if (node.type === 'AssignmentExpression' && node.left.type === 'MemberExpression') {
    const { object } = node.left;
    return isStorage(object) ? { key: memberName(node.left), isWriting: true } : undefined;
  }
  if (node.type !== 'CallExpression' || node.callee.type !== 'MemberExpression') return undefined;
  const [, kind] = /^(set|get|remove)Item$/.exec(memberName(node.callee) ?? '') ?? [];
  const [key] = node.arguments;
  if (!kind || !key || !isStorage(node.callee.object)) return undefined;
  return { key: readConstantText(script, key), isWriting: kind === 'set' };
}

const runtimeNames = ['initState', 'mutateState'];

/** Also as members of `QV`. Classes like to have methods of these names. */
function isRuntimeCall(script: PageScript, node: AnyNode | null | undefined, names = runtimeNames) {
  if (node?.type !== 'CallExpression') return false;
  const { callee } = node;
  if (callee.type === 'Identifier')
    return names.includes(callee.name) && !script.variables.has(callee);
  if (callee.type !== 'MemberExpression' || !names.includes(memberName(callee) ?? '')) return false;
  const { object } = callee;
  return (object.type === 'Identifier' && object.name === 'QV') || isWindow(script, object);
}

/** Returns the places. Such a change is neither shown nor saved. */
function findStateAssignments(scripts: PageScript[]): string[] {
  const usesRuntime = scripts.some((script) =>
    script.nodes.some((node) => isRuntimeCall(script, node)),
  );
  // Otherwise `state` is a variable of the page.
  if (!usesRuntime) return [];
  const savers = findSavers(scripts);
  return scripts.flatMap((script) => {
    const saves = script.nodes.filter((node) => isSaving(script, node, savers));
    const isSaved = (change: AnyNode) =>
      saves.some(
        (save) =>
          save.start > change.start && functionOf(script, save) === functionOf(script, change),
      );
    return script.nodes
      .filter(
        (node) =>
          node.type === 'AssignmentExpression' &&
          node.operator === '=' &&
          node.left.type === 'MemberExpression' &&
          isAppState(script, rootOf(node.left)) &&
          !isSaved(node),
      )
      .map((node) => placeOf(script, node));
  });
}

const isSaving = (script: PageScript, node: AnyNode, savers: ReadonlySet<string>): boolean =>
  isRuntimeCall(script, node, ['mutateState']) ||
  (node.type === 'CallExpression' &&
    node.callee.type === 'Identifier' &&
    savers.has(node.callee.name));

/** The names of the functions that call `mutateState`, or one another that does. */
function findSavers(scripts: PageScript[]): Set<string> {
  const savers = new Set<string>();
  for (let before = -1; before !== savers.size; ) {
    before = savers.size;
    for (const script of scripts) {
      for (const node of script.nodes) {
        if (!isSaving(script, node, savers)) continue;
        for (let at = functionOf(script, node); at; at = functionOf(script, at)) {
          const named = 'id' in at && at.id ? at : script.parents.get(at);
          if (named && 'id' in named && named.id?.type === 'Identifier') savers.add(named.id.name);
        }
      }
    }
  }
  return savers;
}

const rootOf = (node: AnyNode): AnyNode =>
  node.type === 'MemberExpression' ? rootOf(node.object) : node;

function functionOf({ parents }: PageScript, node: AnyNode): AnyNode | undefined {
  let at = parents.get(node);
  while (at && !/Function/.test(at.type)) at = parents.get(at);
  return at;
}

/** The page's global, or a variable that holds what `initState` has returned. */
function isAppState(script: PageScript, node: AnyNode): boolean {
  if (node.type !== 'Identifier' || node.name !== 'state') return false;
  const variable = script.variables.get(node);
  return (
    !variable ||
    variable.references.some(({ writeExpr }) => {
      const value = writeExpr as AnyNode | null | undefined;
      const call = value?.type === 'AwaitExpression' ? value.argument : value;
      return isRuntimeCall(script, call, ['initState']);
    })
  );
}

function findReferences({ markup, file }: LoadedPage, labels: typeof MULTI_LABELS): Hit[] {
  const hits: Hit[] = [];
  const reader = new TagReader(markup);
  for (let tag = reader.next(); tag; tag = reader.next()) {
    if (tag.isClosing) continue;
    const read = (name: string) => readAttribute(markup, tag, name)?.trim() ?? '';
    const add = (label: string) => {
      const line = markup.slice(0, tag.start).split('\n').length;
      hits.push({ label, place: `${file}:${line}` });
    };
    if (tag.name === 'script' && labels.outside.test(read('src'))) add(labels.script);
    // Icons may come from anywhere.
    const isStylesheet = tag.name === 'link' && /\bstylesheet\b/i.test(read('rel'));
    if (isStylesheet && labels.outside.test(read('href'))) add(labels.stylesheet);
    if (tag.name === 'form' && webAddress.test(read('action'))) add(FORM_LABEL);
  }
  return [labels.script, labels.stylesheet, FORM_LABEL].flatMap((label) =>
    hits.filter((hit) => hit.label === label),
  );
}

const findMalformedSpecs = ({ files }: PackageFileMap): Hit[] =>
  [...files].flatMap(([path, { kind, content }]) => {
    if (kind !== 'text' || !/^spec\/[^/]+\.json$/.test(path)) return [];
    try {
      JSON.parse(content);
      return [];
    } catch (error) {
      return [{ label: `spec file malformed: ${path} (${messageOf(error)})`, place: path }];
    }
  });
