// Parses a script and resolves its names, so that checks can tell `location.replace()` from
// `trip.location.replace()`.
import { type AnyNode, type Options, type Program, parse } from 'acorn';
import { analyze, type Reference, type Variable } from 'eslint-scope';

export interface ParsedScript {
  code: string;
  isModule: boolean;
  /** Every node, parents before their children. */
  nodes: AnyNode[];
  parents: ReadonlyMap<AnyNode, AnyNode>;
  /** The variable that an identifier refers to, if the script itself declares it. */
  variables: ReadonlyMap<AnyNode, Variable>;
  /** References to names that the script does not declare. */
  freeReferences: Reference[];
  /** Names declared at the top level. Those of a classic script are shared with the whole page. */
  topLevelNames: ReadonlySet<string>;
  /** Names that become global because sloppy code assigns to them. */
  implicitGlobals: ReadonlySet<string>;
}

export type SourceType = 'script' | 'module';

/** Undefined if the code has a syntax error, or is nested too deeply. */
export function parseScript(
  code: string,
  sourceType: SourceType,
  options: Partial<Options> = {},
): ParsedScript | undefined {
  const syntax = { ecmaVersion: 'latest', sourceType, ranges: true } as const;
  try {
    return { code, ...resolveNames(parse(code, { ...options, ...syntax }), sourceType) };
  } catch {
    return undefined;
  }
}

function resolveNames(root: Program, sourceType: SourceType): Omit<ParsedScript, 'code'> {
  // Both libraries follow the ESTree format, but their types differ.
  const tree = root as unknown as Parameters<typeof analyze>[0];
  const scopes = analyze(tree, { ecmaVersion: 2024, sourceType, ignoreEval: true });
  const { globalScope } = scopes;
  const isModule = sourceType === 'module';
  const topLevel = isModule ? globalScope?.childScopes[0] : globalScope;
  const topLevelNames = new Set(topLevel?.set.keys());
  const references = scopes.scopes.flatMap((scope) => scope.references);
  // A classic script's `var` and functions stay unresolved, because other scripts can replace them.
  const variableOf = ({ resolved, identifier }: Reference) =>
    resolved ?? (isModule ? undefined : globalScope?.set.get(identifier.name));
  const variables = new Map<AnyNode, Variable>();
  for (const reference of references) {
    const variable = variableOf(reference);
    if (variable) variables.set(reference.identifier as AnyNode, variable);
  }
  return {
    isModule,
    ...listNodes(root),
    variables,
    freeReferences: references.filter((reference) => !variableOf(reference)),
    topLevelNames,
    implicitGlobals: new Set(globalScope?.implicit.set.keys()),
  };
}

function listNodes(root: AnyNode): Pick<ParsedScript, 'nodes' | 'parents'> {
  const nodes: AnyNode[] = [root];
  const parents = new Map<AnyNode, AnyNode>();
  for (const node of nodes) {
    const add = (child: AnyNode | null) => {
      if (typeof child?.type !== 'string') return;
      parents.set(child, node);
      nodes.push(child);
    };
    for (const key in node) {
      const value = node[key as keyof AnyNode] as unknown;
      if (typeof value !== 'object' || key === 'range') continue;
      if (Array.isArray(value)) value.forEach(add);
      else add(value as AnyNode | null);
    }
  }
  return { nodes, parents };
}

/** Stands for a part of a text that is only known at run time. Valid in names and selectors. */
export const UNKNOWN_PART = '__unknown__';

/** The text that an expression gives, or undefined if it isn't put together from string literals. */
export function readText(node: AnyNode): string | undefined {
  if (node.type === 'Literal') return typeof node.value === 'string' ? node.value : undefined;
  if (node.type === 'TemplateLiteral') {
    return node.quasis.map(({ value }) => value.cooked ?? UNKNOWN_PART).join(UNKNOWN_PART);
  }
  if (node.type !== 'BinaryExpression' || node.operator !== '+') return undefined;
  const [left, right] = [readText(node.left), readText(node.right)];
  if (left === undefined && right === undefined) return undefined;
  return (left ?? UNKNOWN_PART) + (right ?? UNKNOWN_PART);
}

/** Also follows a constant to the text that it was declared with. */
export function readConstantText(script: ParsedScript, node: AnyNode): string | undefined {
  const variable = script.variables.get(node);
  const isConstant = variable?.references.filter((one) => one.isWrite()).length === 1;
  const value = isConstant ? initialValueOf(script, variable) : node;
  return value && readText(value);
}

/** The texts of a script. Only the whole of a joined text counts. */
export function listTexts(script: ParsedScript) {
  const { nodes, parents } = script;
  return nodes.flatMap((node) => {
    const parent = parents.get(node);
    const isPart = parent?.type === 'BinaryExpression' && parent.operator === '+';
    const text = isPart ? undefined : readText(node);
    return text === undefined ? [] : [{ node, text }];
  });
}

/** The name of the member that an expression accesses, if the code says it. */
export function memberName(node: AnyNode): string | undefined {
  if (node.type !== 'MemberExpression') return undefined;
  if (node.computed) return readText(node.property);
  return node.property.type === 'Identifier' ? node.property.name : undefined;
}

const WINDOW_NAMES = new Set(['window', 'self', 'globalThis', 'top', 'parent', 'frames']);

/** Also follows aliases, as in `(function (root) { … })(window)`. */
export function isWindow(
  script: ParsedScript,
  node: AnyNode | null | undefined,
  maxAliases = 4,
): boolean {
  const leadsToWindow = (next: AnyNode | undefined) => isWindow(script, next, maxAliases - 1);
  if (maxAliases < 0) return false;
  switch (node?.type) {
    case 'ThisExpression':
      return !script.isModule && !isInsideFunction(script, node);
    case 'LogicalExpression':
      return leadsToWindow(node.left) || leadsToWindow(node.right);
    case 'ConditionalExpression':
      return leadsToWindow(node.consequent) || leadsToWindow(node.alternate);
    case 'MemberExpression':
      return WINDOW_NAMES.has(memberName(node) ?? '') && leadsToWindow(node.object);
    case 'Identifier': {
      const variable = script.variables.get(node);
      return variable
        ? leadsToWindow(initialValueOf(script, variable))
        : WINDOW_NAMES.has(node.name);
    }
    default:
      return false;
  }
}

/** The expression itself, or what a variable that is used only here was declared with. */
export function resolveValue(script: ParsedScript, node: AnyNode): AnyNode {
  const variable = script.variables.get(node);
  const isUsedOnce = variable?.references.filter((one) => one.isRead()).length === 1;
  return (variable && isUsedOnce && initialValueOf(script, variable)) || node;
}

/** What a variable is declared with, or what an immediately called function gets for a parameter. */
function initialValueOf({ parents }: ParsedScript, { defs }: Variable): AnyNode | undefined {
  const [definition] = defs;
  const node = definition?.node as AnyNode | undefined;
  if (defs.length !== 1 || !node) return undefined;
  if (definition?.type === 'Variable' && node.type === 'VariableDeclarator') {
    return node.id.type === 'Identifier' ? (node.init ?? undefined) : undefined;
  }
  const call = parents.get(node);
  if (definition?.type !== 'Parameter' || call?.type !== 'CallExpression') return undefined;
  const name = definition.name.name;
  const isFunction = node.type === 'FunctionExpression' || node.type === 'ArrowFunctionExpression';
  if (!isFunction || call.callee !== node) return undefined;
  const index = node.params.findIndex((one) => one.type === 'Identifier' && one.name === name);
  return call.arguments[index];
}

function isInsideFunction({ parents }: ParsedScript, node: AnyNode): boolean {
  for (let at = parents.get(node); at; at = parents.get(at)) {
    if (/^Function|^(?:PropertyDefinition|StaticBlock)$/.test(at.type)) return true;
  }
  return false;
}
