// Code that nothing calls does no harm, so what it lacks is no bug. Edits leave such functions behind.
import type { AnyNode } from 'acorn';
import type { LoadedPage, PageScript } from './load-page.ts';

interface TopLevelFunction {
  script: PageScript;
  name: string;
  node: AnyNode;
}

/** Returns a check for nodes within unused functions. */
export function findUnusedFunctions(
  page: LoadedPage,
): (script: PageScript, node: AnyNode) => boolean {
  const unused = new Set<TopLevelFunction>();
  const contains = ({ script, node }: TopLevelFunction, other: PageScript, position: number) =>
    script === other && node.start <= position && position < node.end;
  const isUnused = (script: PageScript, position: number) =>
    [...unused].some((one) => contains(one, script, position));

  const mentions = new Map<string, { script: PageScript; position: number }[]>();
  const mention = (name: string, script: PageScript, position: number) => {
    const places = mentions.get(name);
    if (places) places.push({ script, position });
    else mentions.set(name, [{ script, position }]);
  };
  for (const script of page.scripts) {
    for (const node of script.nodes) {
      if (node.type === 'Identifier') mention(node.name, script, node.start);
      // Names in texts count too: event handler attributes, and members looked up by name.
      const text =
        node.type === 'Literal' ? node.value : node.type === 'TemplateElement' && node.value.raw;
      if (typeof text !== 'string') continue;
      for (const [word] of text.matchAll(/[\w$]+/g)) mention(word, script, node.start);
    }
  }

  const functions = page.scripts.flatMap(listTopLevelFunctions).filter(
    // The desktop's state runtime calls `render`.
    ({ name }) =>
      name !== 'render' && !new RegExp(`\\b${RegExp.escape(name)}\\b`).test(page.markup),
  );
  for (let before = -1; before !== unused.size; ) {
    before = unused.size;
    for (const one of functions) {
      const isMentioned = mentions
        .get(one.name)
        ?.some(
          ({ script, position }) => !contains(one, script, position) && !isUnused(script, position),
        );
      if (!isMentioned) unused.add(one);
    }
  }
  return (script, node) => isUnused(script, node.start);
}

function listTopLevelFunctions(script: PageScript): TopLevelFunction[] {
  return script.nodes.flatMap((node): TopLevelFunction[] => {
    const parent = script.parents.get(node);
    const statement = parent?.type === 'VariableDeclaration' ? script.parents.get(parent) : parent;
    if (statement?.type !== 'Program' && statement?.type !== 'ExportNamedDeclaration') return [];
    const isFunction =
      node.type === 'FunctionDeclaration' ||
      (node.type === 'VariableDeclarator' && /Function/.test(node.init?.type ?? ''));
    return isFunction && node.id?.type === 'Identifier'
      ? [{ script, name: node.id.name, node }]
      : [];
  });
}
