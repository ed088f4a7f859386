// Members that an app reads, although nothing in it ever sets them: `bill.price` where every bill has
// an `amount`. Reading them gives undefined, without any error.
import type { AnyNode } from 'acorn';
import { type LoadedPage, lineOf, type PageScript, type StaticFinding } from './load-page.ts';
import { listLookups } from './missing-elements.ts';
import { listTexts, memberName } from './parse-script.ts';
import { findUnusedFunctions } from './unused-functions.ts';

export interface UnsetMember extends StaticFinding {
  name: string;
}

/** Records can come from outside through these, with members that the app's own code never names. */
const outsideData =
  /^(?:fetch|XMLHttpRequest|WebSocket|EventSource|FileReader|Worker|BroadcastChannel|indexedDB)$/;
const ownBridgeGroups = /^(?:storage|db|notification|clipboard|lifecycle)$/;

/**
 * The browser's own members are still among them: only a page knows their names. Empty for an app
 * that gets records from outside.
 */
export function listUnsetMembers(page: LoadedPage): UnsetMember[] {
  const { scripts } = page;
  if (!page.isComplete || !scripts.every(({ isOwn }) => isOwn) || scripts.some(hasOutsideData)) {
    return [];
  }
  const known = collectNames(page);
  const isUnused = findUnusedFunctions(page);
  return scripts.flatMap((script) =>
    script.nodes.flatMap((node) => {
      const name = memberName(node);
      if (!name || known.has(name) || !isPlainRead(script, node) || isUnused(script, node)) {
        return [];
      }
      const message = `Nothing sets the member ${name}, which is read`;
      return [{ name, file: script.file, line: lineOf(script, node), message }];
    }),
  );
}

const hasOutsideData = ({ freeReferences, nodes }: PageScript): boolean =>
  freeReferences.some(({ identifier: { name } }) => outsideData.test(name)) ||
  nodes.some((node) => {
    if (node.type !== 'MemberExpression') return false;
    if (node.object.type === 'Identifier' && node.object.name === 'window') {
      return outsideData.test(memberName(node) ?? '');
    }
    const isBridge = node.object.type === 'Identifier' && node.object.name === 'kivostrell';
    return isBridge && !ownBridgeGroups.test(memberName(node) ?? '');
  });

/** Every name that a record can get in this app: from code, SQL, forms and data files. */
function collectNames(page: LoadedPage): ReadonlySet<string> {
  const { files, markup, scripts } = page;
  const names = new Set<string>();
  const addWords = (text: string) => {
    for (const [word] of text.matchAll(/[\w$]+/g)) names.add(word);
  };
  const lookups = new Set(listLookups(page).map(({ call }) => call));
  for (const script of scripts) {
    for (const node of script.nodes) addSetName(script, node, names);
    for (const { node, text } of listTexts(script)) {
      // Sentences for the user name nothing; SQL, lists of names and patterns do.
      const isSentence = /\s/.test(text) && !/^\s*(?:[A-Z]{4,}|[a-z]{4,6} .*\?)|</.test(text);
      if (!isSentence && !lookups.has(script.parents.get(node) as AnyNode)) addWords(text);
    }
  }
  for (const [, name = ''] of markup.matchAll(/\bname\s*=\s*["']?([^"'\s>]+)/gi)) names.add(name);
  for (const [, name = ''] of markup.matchAll(/\bdata-([\w-]+)/gi)) {
    names.add(name.replace(/-(\w)/g, (_, letter: string) => letter.toUpperCase()));
  }
  for (const [path, blob] of files.files) {
    if (blob.kind === 'text' && path.endsWith('.json')) addWords(blob.content);
  }
  return names;
}

function addSetName(script: PageScript, node: AnyNode, names: Set<string>): void {
  const keyOf = (key: AnyNode) => (key.type === 'Identifier' ? key.name : '');
  switch (node.type) {
    case 'Property':
      // A pattern only reads.
      if (script.parents.get(node)?.type === 'ObjectExpression') names.add(keyOf(node.key));
      break;
    case 'MethodDefinition':
    case 'PropertyDefinition':
      names.add(keyOf(node.key));
      break;
    case 'AssignmentExpression':
      names.add(memberName(node.left) ?? '');
      break;
    case 'Literal':
      if ('regex' in node && node.regex) {
        for (const [, group = ''] of node.regex.pattern.matchAll(/\(\?<(\w+)>/g)) names.add(group);
      }
  }
}

/** Whether the code relies on the member, rather than asking for it or having a default. */
function isPlainRead({ parents }: PageScript, node: AnyNode): boolean {
  if (node.type !== 'MemberExpression' || node.computed || node.optional) return false;
  const parent = parents.get(node);
  switch (parent?.type) {
    case 'CallExpression':
    case 'NewExpression':
      return parent.callee !== node;
    case 'AssignmentExpression':
      return parent.right === node;
    case 'MemberExpression':
      return !parent.optional;
    case 'BinaryExpression':
      return /^[-+*/%]$/.test(parent.operator);
    case 'IfStatement':
    case 'ConditionalExpression':
      return parent.test !== node;
    case 'LogicalExpression':
    case 'UnaryExpression':
    case 'UpdateExpression':
    case 'AssignmentPattern':
    case 'ChainExpression':
      return false;
    default:
      return true;
  }
}
