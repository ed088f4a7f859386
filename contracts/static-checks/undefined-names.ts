// Names that neither the page's scripts, the browser nor the app's libraries define.
import type { AnyNode } from 'acorn';
import type { Reference } from 'eslint-scope';
import globals from 'globals';
import { SHARED_LIBRARY_REGISTRY } from '../shared-libs/registry.ts';
import { validateSharedLibs } from '../shared-libs/validate-shared-libs.ts';
import type { ElementIds } from './element-ids.ts';
import { listEventAttributes } from './event-attributes.ts';
import { type LoadedPage, lineOf, type PageScript, type StaticFinding } from './load-page.ts';
import { isWindow, memberName, readText } from './parse-script.ts';
import { findUnusedFunctions } from './unused-functions.ts';

/** What the desktop adds to every app page. */
const HOST_NAMES =
  'kivostrell quarnstrell kivostrellBridge runtime state initState mutateState loadData QV _parentRef';
/** Names of this browser that the list of globals leaves out. */
const VENDOR_NAME = /^(?:on)?webkit|^chrome$/i;

const browserNames = new Set([
  ...Object.keys(globals.builtin),
  ...Object.keys(globals.browser),
  // A page can turn its own functions into workers and worklets.
  ...Object.keys(globals.worker),
  ...Object.keys(globals.audioWorklet),
  ...HOST_NAMES.split(' '),
  'arguments',
]);

/** Methods that an event handler attribute can call without naming the element or the document. */
const ELEMENT_METHODS = new Set(
  (
    'after animate append before checkValidity clear click closest contains createElement ' +
    'execCommand exitFullscreen getAttribute getElementById hidePopover matches normalize pause ' +
    'play prepend querySelector querySelectorAll remove removeAttribute replaceWith ' +
    'reportValidity requestFullscreen requestSubmit reset scrollIntoView select setAttribute ' +
    'setCustomValidity show showModal showPicker showPopover stepDown stepUp submit togglePopover write'
  ).split(' '),
);

export function findUndefinedNames(
  page: LoadedPage,
  sharedLibs: unknown,
  ids: ElementIds,
): StaticFinding[] {
  const { resolved } = validateSharedLibs(sharedLibs ?? []);
  const known = new Set([
    ...resolved.flatMap((library) => library.globals),
    ...page.scripts.flatMap((script) => [...listGlobals(script)]),
  ]);
  const isKnown = (name: string) =>
    known.has(name) || browserNames.has(name) || VENDOR_NAME.test(name) || ids.mayExist(name);
  const isUnused = findUnusedFunctions(page);
  const ownScripts = page.scripts.filter(({ isOwn }) => isOwn);
  return [
    ...ownScripts.flatMap((script) =>
      script.freeReferences
        .filter(({ identifier: { name } }) => !isKnown(name))
        .filter((reference) => !isUnused(script, nodeOf(reference)))
        .map((reference) => {
          const { name } = reference.identifier;
          return {
            file: script.file,
            line: lineOf(script, nodeOf(reference)),
            message: `${name} is not defined`,
            advice: adviseOn(name, page),
          };
        }),
    ),
    ...listEventAttributes(page).flatMap(({ file, line, event, calls }) =>
      calls
        .filter((name) => !isKnown(name) && !ELEMENT_METHODS.has(name))
        .map((name) => ({
          file,
          line,
          message: `${name} is called by ${event}, but is no global function`,
          advice: 'Add an event listener in the script instead',
        })),
    ),
  ];
}

const nodeOf = ({ identifier }: Reference) => identifier as AnyNode;

function* listGlobals(script: PageScript): Generator<string> {
  const { isModule, isOwn, nodes, topLevelNames, implicitGlobals } = script;
  yield* implicitGlobals;
  if (!isModule) yield* topLevelNames;
  for (const node of nodes) {
    switch (node.type) {
      // Reading `window.x` or `typeof x` is how a script asks whether something exists.
      case 'MemberExpression': {
        const isAssigned = !isOwn && script.parents.get(node)?.type === 'AssignmentExpression';
        if (isAssigned || isWindow(script, node.object)) yield memberName(node) ?? '';
        break;
      }
      case 'UnaryExpression':
        if (node.operator === 'typeof' && node.argument.type === 'Identifier') {
          yield node.argument.name;
        }
        break;
      case 'BinaryExpression':
        if (node.operator === 'in') yield readText(node.left as AnyNode) ?? '';
        break;
      // Such as `Object.assign(window, { … })` and `Object.defineProperty(window, …)`.
      case 'CallExpression':
        if (!isWindow(script, node.arguments[0])) break;
        for (const argument of node.arguments) {
          yield readText(argument) ?? '';
          if (argument.type === 'ObjectExpression') yield* keysOf(argument);
        }
    }
  }
}

function* keysOf({ properties }: Extract<AnyNode, { type: 'ObjectExpression' }>) {
  for (const property of properties) {
    if (property.type !== 'Property') continue;
    yield property.key.type === 'Identifier' ? property.key.name : (readText(property.key) ?? '');
  }
}

function adviseOn(name: string, { files, scripts }: LoadedPage): string {
  const library = Object.values(SHARED_LIBRARY_REGISTRY).find((one) => one.globals.includes(name));
  if (library) return `Add "${library.id}" to shared_libs in manifest.json`;
  const module = scripts.find(({ isModule, topLevelNames }) => isModule && topLevelNames.has(name));
  if (module) {
    return `${module.file} declares it, but a module's names are its own: import it, or assign it to window there`;
  }
  const declaration = new RegExp(
    `\\b(?:function|class|const|let|var)\\s+${RegExp.escape(name)}\\b`,
  );
  const other = [...files.files].find(
    ([path, { kind, content }]) =>
      kind === 'text' &&
      /\.m?js$/.test(path) &&
      !scripts.some(({ file }) => file === path) &&
      declaration.test(content),
  );
  if (other) return `${other[0]} declares it, but the page doesn't load that file`;
  return 'Declare it, or read it as a member of window if something outside the app sets it';
}
