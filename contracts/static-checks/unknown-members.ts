// Calls of members that `kivostrell` doesn't have. Their errors are often caught and shown as text.
import type { AnyNode } from 'acorn';
import { BROWSER_MEMBERS } from '../app-bridge/browser-members.ts';
import { PAGE_MEMBERS, SCRIPTED_MEMBERS } from '../app-bridge/page-members.ts';
import { type LoadedPage, lineOf, type PageScript, type StaticFinding } from './load-page.ts';
import { isWindow, memberName } from './parse-script.ts';

const knownMembers = [
  ...Object.keys(PAGE_MEMBERS),
  ...SCRIPTED_MEMBERS,
  ...BROWSER_MEMBERS.map((name) => `browser.${name}`),
];

/** A member of a function counts too, such as `storage.get.call`. */
export const isBridgeMember = (path: string): boolean =>
  knownMembers.some((known) => path === known || path.startsWith(`${known}.`));

export function findUnknownMembers({ scripts }: LoadedPage): StaticFinding[] {
  const uses = scripts.filter(({ isOwn }) => isOwn).flatMap(listBridgeUses);
  // A script that looks at a member without calling it may be asking whether it exists.
  const checked = uses.filter(({ isCalled }) => !isCalled).map(({ path }) => path);
  const isChecked = (path: string) =>
    checked.some((one) => path === one || path.startsWith(`${one}.`));
  return uses
    .filter(({ path, isCalled }) => isCalled && !isBridgeMember(path) && !isChecked(path))
    .map(({ path, script, node }) => {
      const group = path.slice(0, path.lastIndexOf('.') + 1);
      const siblings = knownMembers.filter((known) => group && known.startsWith(group));
      return {
        file: script.file,
        line: lineOf(script, node),
        message: `kivostrell.${path} is not a function`,
        advice: siblings.length > 0 ? `There are ${siblings.join(', ')}` : undefined,
      };
    });
}

interface BridgeUse {
  script: PageScript;
  node: AnyNode;
  /** Such as "storage.get". */
  path: string;
  isCalled: boolean;
}

const listBridgeUses = (script: PageScript): BridgeUse[] =>
  script.nodes.flatMap((node) => {
    const path = readPath(script, node);
    const parent = script.parents.get(node);
    // Only the whole of `kivostrell.storage.get` counts, not its beginning.
    const isPart = parent?.type === 'MemberExpression' && parent.object === node;
    if (!path || (isPart && !parent.optional)) return [];
    const isCalled = parent?.type === 'CallExpression' && parent.callee === node;
    return [{ script, node, path, isCalled: isCalled && !parent.optional }];
  });

/** Undefined for anything but members of `kivostrell` that are named in the code. */
function readPath(script: PageScript, node: AnyNode): string | undefined {
  if (node.type !== 'MemberExpression') return undefined;
  const { object } = node;
  const name = memberName(node);
  const isBridge =
    object.type === 'Identifier'
      ? object.name === 'kivostrell' && !script.variables.has(object)
      : memberName(object) === 'kivostrell' &&
        object.type === 'MemberExpression' &&
        isWindow(script, object.object);
  if (isBridge) return name;
  const before = readPath(script, object);
  return before && name && `${before}.${name}`;
}
