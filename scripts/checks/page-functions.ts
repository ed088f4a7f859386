// A function that is sent to a page as source text loses its closure: an import or a module-level
// helper is a ReferenceError there. This finds such functions and reports what they take from outside.
import { globSync, readFileSync } from 'node:fs';
import { stripTypeScriptTypes } from 'node:module';
import { dirname, join } from 'node:path';
import { parse } from 'acorn';
import { analyze, type ScopeManager } from 'eslint-scope';

// biome-ignore lint/suspicious/noExplicitAny: syntax tree nodes are walked generically
type Node = any;
type Module = { file: string; ast: Node; scopes: ScopeManager };
type Found = { module: Module; node: Node };

/** These take the function as their first argument. */
const SENDERS = ['bridgeSource', 'callSource'];
/** Where they are defined: the only file that may turn a parameter into source text. */
const SENDERS_FILE = join('desktop-runtime', 'src', 'messages', 'page-script.ts');
const NODE_GLOBALS = ['Buffer', 'process', 'global', 'require', 'setImmediate'];

export function findOuterReferences(files: string[]): string[] {
  const problems = files.flatMap((file) => {
    const module = loadModule(file);
    return [...walk(module.ast)].flatMap((node) => checkNode(module, node));
  });
  return [...new Set(problems)];
}

function checkNode(module: Module, node: Node): string[] {
  return stringified(node).flatMap(({ expression, isSurelyCode }) => {
    const found = findFunction(module, expression);
    if (found) return outerReferences(found);
    if (!isSurelyCode || module.file.endsWith(SENDERS_FILE)) return [];
    const advice = `name the function directly, or use ${SENDERS.join(' or ')}`;
    return [`${locate(module, expression)}: cannot tell which function is sent; ${advice}`];
  });
}

/** The expressions that this node turns into text. */
function stringified(node: Node): { expression: Node; isSurelyCode?: boolean }[] {
  if (node.type === 'TemplateLiteral') {
    return node.expressions.map((expression: Node, index: number) => ({
      expression,
      isSurelyCode:
        node.quasis[index].value.raw.endsWith('(') &&
        node.quasis[index + 1].value.raw.startsWith(')('),
    }));
  }
  if (node.type === 'BinaryExpression' && node.operator === '+') {
    return [{ expression: node.left }, { expression: node.right }];
  }
  if (node.type !== 'CallExpression') return [];
  const { callee, arguments: args } = node;
  if (SENDERS.includes(callee.name)) return [{ expression: args[0], isSurelyCode: true }];
  if (callee.name === 'String' && args[0]) return [{ expression: args[0] }];
  return callee.property?.name === 'toString' ? [{ expression: callee.object }] : [];
}

/** Follows constants and relative imports to the function or class that an expression names. */
function findFunction(module: Module, node: Node): Found | undefined {
  if (/Function|^Class/.test(node.type)) return { module, node };
  if (node.type === 'CallExpression' && node.callee.property?.name === 'toString') {
    return findFunction(module, node.callee.object);
  }
  if (node.type !== 'Identifier') return undefined;
  const references = module.scopes.scopes.flatMap((scope) => scope.references);
  const variable = references.find(({ identifier }) => identifier === node)?.resolved;
  return findDefinition(module, variable?.defs[0]);
}

function findDefinition(module: Module, definition: Node): Found | undefined {
  const { type, node, parent } = definition ?? {};
  if (type === 'FunctionName' || type === 'ClassName') return { module, node };
  if (type === 'Variable' && node.id.type === 'Identifier' && node.init) {
    return findFunction(module, node.init);
  }
  if (type !== 'ImportBinding' || !/^\..*\.ts$/.test(parent.source.value)) return undefined;
  const source = loadModule(join(dirname(module.file), parent.source.value));
  const topLevel = source.scopes.scopes.find((scope) => scope.type === 'module');
  return findDefinition(source, topLevel?.set.get(node.imported?.name)?.defs[0]);
}

function outerReferences({ module, node }: Found): string[] {
  // The outermost scope; a function's own name travels with its text.
  const references = module.scopes.acquire(node)?.through ?? [];
  return references
    .filter(({ identifier: { name }, resolved }) =>
      resolved ? name !== node.id?.name : NODE_GLOBALS.includes(name),
    )
    .map(
      ({ identifier }) =>
        `${locate(module, identifier)}: ${identifier.name} does not exist in the page that this function is sent to`,
    );
}

const modules = new Map<string, Module>();

function loadModule(file: string): Module {
  const known = modules.get(file);
  if (known) return known;
  // Types are replaced by spaces, so line numbers stay true.
  const code = stripTypeScriptTypes(readFileSync(file, 'utf8'));
  const syntax = { sourceType: 'module', ranges: true, locations: true } as const;
  const ast: Node = parse(code, { ...syntax, ecmaVersion: 'latest' });
  const module = { file, ast, scopes: analyze(ast, { sourceType: 'module', ecmaVersion: 2022 }) };
  modules.set(file, module);
  return module;
}

function* walk(node: Node): Generator<Node> {
  yield node;
  for (const child of Object.values<Node>(node).flat()) {
    if (typeof child?.type === 'string') yield* walk(child);
  }
}

function locate({ file }: Module, node: Node): string {
  return `${file}:${node.loc.start.line}`;
}

if (import.meta.main) {
  const files = globSync('{main,contracts,packages,sdk-iframe}/**/*.ts', {
    exclude: ['**/node_modules/**', '**/*.test.ts', '**/*.d.ts'],
  });
  const problems = findOuterReferences(files);
  for (const problem of problems) console.error(problem);
  if (problems.length > 0) process.exitCode = 1;
}
