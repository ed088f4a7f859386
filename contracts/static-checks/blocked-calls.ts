// Calls that an app page must not make: evaluating text as code, and leaving the page.
import type { AnyNode } from 'acorn';
import { findScripts } from '../markup/script-code.ts';
import { isWindow, memberName, type ParsedScript, parseScript } from './parse-script.ts';

export const BLOCKED_CALL_NAMES = [
  'eval()',
  'new Function()',
  'window.open()',
  'location.href',
  'location.assign()',
  'location.replace()',
] as const;

export interface BlockedCall {
  name: (typeof BLOCKED_CALL_NAMES)[number];
  /** Where `match` starts in the page. */
  position: number;
  match: string;
}

/** A script with a syntax error never runs, so it makes no calls. */
export const findBlockedCalls = (html: string): BlockedCall[] =>
  [...findScripts(html)].flatMap(({ start, end, isExecutable }) => {
    const code = html.slice(start, end);
    // A page under review can hold its modules as plain script elements.
    const script = isExecutable && (parseScript(code, 'script') ?? parseScript(code, 'module'));
    if (!script) return [];
    return script.nodes
      .flatMap((node) => {
        const name = nameBlockedCall(script, node);
        if (!name) return [];
        const isAssignment = node.type === 'AssignmentExpression';
        const target = isAssignment ? node.left : (node as { callee: AnyNode }).callee;
        const matchEnd = code.indexOf(isAssignment ? '=' : '(', target.end) + 1;
        return [{ name, position: start + node.start, match: code.slice(node.start, matchEnd) }];
      })
      .sort((a, b) => a.position - b.position);
  });

export function nameBlockedCall(
  script: ParsedScript,
  node: AnyNode,
): BlockedCall['name'] | undefined {
  /** Whether an expression means the browser's own global of that name. */
  const isGlobal = (target: AnyNode, name: string): boolean =>
    target.type === 'Identifier'
      ? target.name === name && !script.variables.has(target)
      : target.type === 'MemberExpression' &&
        memberName(target) === name &&
        (isWindow(script, target.object) || isGlobal(target.object, 'document'));

  if (node.type === 'AssignmentExpression') {
    const { left } = node;
    if (isGlobal(left, 'location')) return 'location.href';
    const isAddress = left.type === 'MemberExpression' && isGlobal(left.object, 'location');
    return isAddress && memberName(left) === 'href' ? 'location.href' : undefined;
  }
  if (node.type !== 'CallExpression' && node.type !== 'NewExpression') return undefined;
  const { callee } = node;
  if (isGlobal(callee, 'eval')) return 'eval()';
  if (isGlobal(callee, 'Function')) return 'new Function()';
  if (callee.type !== 'MemberExpression') return undefined;
  const method = memberName(callee);
  if (method === 'open' && isWindow(script, callee.object)) return 'window.open()';
  if (!isGlobal(callee.object, 'location')) return undefined;
  return method === 'assign' || method === 'replace' ? `location.${method}()` : undefined;
}
