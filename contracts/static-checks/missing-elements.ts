// Elements that scripts look up and use, although nothing creates them.
import type { AnyNode } from 'acorn';
import { type ElementIds, matcherFor } from './element-ids.ts';
import { type LoadedPage, lineOf, type PageScript, type StaticFinding } from './load-page.ts';
import {
  listTexts,
  memberName,
  type ParsedScript,
  readText,
  UNKNOWN_PART,
} from './parse-script.ts';
import { findUnusedFunctions } from './unused-functions.ts';

interface Lookup {
  script: PageScript;
  /** The call that returns the element, or null if there is none. */
  call: AnyNode;
  id: string;
}

/** The places where an element is looked up by an id that the code names. */
function listLookups({ scripts }: LoadedPage): Lookup[] {
  const finders = findLookupHelpers(scripts);
  return scripts
    .filter(({ isOwn }) => isOwn)
    .flatMap((script) => script.nodes.flatMap((call) => readLookup(script, call, finders)));
}

export function findMissingElements(page: LoadedPage, ids: ElementIds): StaticFinding[] {
  const lookups = listLookups(page);
  const calls = new Set(lookups.map(({ call }) => call));
  // An id that the code also mentions elsewhere may be given to an element in a roundabout way.
  const mentions = page.scripts.flatMap(({ nodes, parents, ...script }) => [
    ...listTexts({ nodes, parents, ...script })
      .filter(
        ({ node, text }) =>
          !calls.has(parents.get(node) as AnyNode) &&
          /^(?=.*[a-z])\S{1,80}$/i.test(text.replaceAll(UNKNOWN_PART, '')),
      )
      .map(({ text }) => text),
    ...(ids.areSomeUnknown ? listKeys(nodes, calls) : []),
  ]);
  const isMentioned = matcherFor(mentions);
  const isUnused = findUnusedFunctions(page);
  const missing = lookups.filter(({ id }) => !ids.mayExist(id) && !isMentioned(id));
  const optional = new Set(missing.filter(isGuarded).map(({ id }) => id));
  return missing
    .filter((one) => !optional.has(one.id) && !isUnused(one.script, one.call) && isNeeded(one))
    .map(({ script, call, id }) => ({
      file: script.file,
      line: lineOf(script, call),
      message: `No element has the id "${id}", which is looked up`,
    }));
}

const listKeys = (nodes: AnyNode[], calls: ReadonlySet<AnyNode>) =>
  nodes.flatMap((node) =>
    node.type === 'Property' && node.key.type === 'Identifier' && !calls.has(node.value)
      ? [node.key.name]
      : [],
  );

type Finder = 'id' | 'selector';

const DOM_FINDERS: Record<string, Finder> = {
  getElementById: 'id',
  querySelector: 'selector',
};

/** Functions such as `const $ = (id) => document.getElementById(id)`. */
function findLookupHelpers(scripts: PageScript[]): ReadonlyMap<string, Finder | undefined> {
  const helpers = new Map<string, Finder | undefined>();
  for (const { nodes, topLevelNames } of scripts) {
    for (const node of nodes) {
      const isFunction = node.type === 'FunctionDeclaration';
      const value = isFunction ? node : node.type === 'VariableDeclarator' ? node.init : undefined;
      const name = 'id' in node && node.id?.type === 'Identifier' ? node.id.name : undefined;
      if (!value || !name || !topLevelNames.has(name)) continue;
      const finder = finderOf(value);
      // Another function of that name makes its calls uncertain.
      const isUncertain = helpers.has(name) && helpers.get(name) !== finder;
      helpers.set(name, isUncertain ? undefined : finder);
    }
  }
  return helpers;
}

function finderOf(node: AnyNode): Finder | undefined {
  // `document.querySelector.bind(document)`
  if (node.type === 'CallExpression' && memberName(node.callee) === 'bind') {
    const { callee } = node;
    return callee.type === 'MemberExpression' ? domFinder(callee.object) : undefined;
  }
  if (node.type !== 'ArrowFunctionExpression' && !/^Function/.test(node.type)) return undefined;
  const { params, body } = node as Extract<AnyNode, { type: 'ArrowFunctionExpression' }>;
  const [statement, ...others] = body.type === 'BlockStatement' ? body.body : [];
  const result = statement?.type === 'ReturnStatement' ? statement.argument : body;
  if (others.length > 0 || result?.type !== 'CallExpression') return undefined;
  const [parameter] = params;
  const [argument] = result.arguments;
  const isPassedOn =
    parameter?.type === 'Identifier' &&
    argument?.type === 'Identifier' &&
    argument.name === parameter.name;
  return isPassedOn ? domFinder(result.callee) : undefined;
}

/** What `document.getElementById` and `document.querySelector` take. */
const domFinder = (callee: AnyNode): Finder | undefined =>
  callee.type === 'MemberExpression' &&
  callee.object.type === 'Identifier' &&
  callee.object.name === 'document'
    ? DOM_FINDERS[memberName(callee) ?? '']
    : undefined;

function readLookup(
  script: PageScript,
  call: AnyNode,
  helpers: ReadonlyMap<string, Finder | undefined>,
): Lookup[] {
  if (call.type !== 'CallExpression' || !call.arguments[0]) return [];
  const { callee } = call;
  const finder =
    callee.type === 'Identifier'
      ? !isLocal(script, callee) && helpers.get(callee.name)
      : domFinder(callee);
  const text = finder && readText(call.arguments[0]);
  if (!text || text.includes(UNKNOWN_PART)) return [];
  const names = finder === 'id' ? [text] : /[,:[]/.test(text) ? [] : text.match(/(?<=#)[\w-]+/g);
  return (names ?? []).map((id) => ({ script, call, id }));
}

/** Whether an identifier refers to a parameter or to a variable inside a function. */
function isLocal(script: ParsedScript, node: AnyNode): boolean {
  const scope = script.variables.get(node)?.scope.type;
  return scope !== undefined && scope !== 'global' && scope !== 'module';
}

/** What stands for the found element: the call, or the variable or property that keeps it. */
function usesOf({ script, call }: Lookup): AnyNode[] {
  const { nodes, parents, variables } = script;
  const usesOfVariable = (declarator: AnyNode) =>
    [...variables]
      .filter(([, { defs }]) => defs.length === 1 && (defs[0]?.node as AnyNode) === declarator)
      .map(([node]) => node);
  const parent = parents.get(call);
  if (parent?.type === 'VariableDeclarator' && parent.id.type === 'Identifier') {
    return usesOfVariable(parent);
  }
  if (parent?.type !== 'Property' || parent.value !== call) return [call];
  const key = parent.key.type === 'Identifier' ? parent.key.name : readText(parent.key);
  const holder = parents.get(parents.get(parent) as AnyNode);
  if (holder?.type !== 'VariableDeclarator') return [];
  const objects = new Set(usesOfVariable(holder));
  return nodes.filter(
    (node) =>
      node.type === 'MemberExpression' && objects.has(node.object) && memberName(node) === key,
  );
}

/** Whether the code reckons with a missing element. */
const isGuarded = (lookup: Lookup) =>
  usesOf(lookup).some((use) => {
    const parent = lookup.script.parents.get(use);
    switch (parent?.type) {
      case 'MemberExpression':
        return parent.optional && parent.object === use;
      case 'IfStatement':
      case 'ConditionalExpression':
      case 'WhileStatement':
        return parent.test === use;
      case 'AssignmentExpression':
        return parent.left === use;
      case 'LogicalExpression':
      case 'UnaryExpression':
      case 'BinaryExpression':
        return true;
      default:
        return false;
    }
  });

/** Whether the code uses a member of the element, which fails if it is null. */
const isNeeded = (lookup: Lookup) =>
  usesOf(lookup).some((use) => {
    const parent = lookup.script.parents.get(use);
    return parent?.type === 'MemberExpression' && parent.object === use && !parent.optional;
  });
