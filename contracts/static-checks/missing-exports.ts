// Imports of names that the app's own modules don't export.
import type { AnyNode } from 'acorn';
import {
  type LoadedPage,
  lineOf,
  type PageScript,
  resolvePath,
  type StaticFinding,
} from './load-page.ts';
import { readText } from './parse-script.ts';

/** An import that its module doesn't export keeps the whole page from starting. */
export const findMissingExports = ({ scripts }: LoadedPage): StaticFinding[] =>
  scripts.flatMap((script) =>
    script.nodes.flatMap((node) => {
      if (node.type !== 'ImportDeclaration') return [];
      const path = resolvePath(script.file, readText(node.source) ?? '');
      const module = scripts.find(({ file, isModule }) => isModule && file === path);
      const names = module && listExports(module);
      if (!names) return [];
      return node.specifiers.flatMap((specifier) => {
        if (specifier.type === 'ImportNamespaceSpecifier') return [];
        const name =
          specifier.type === 'ImportDefaultSpecifier' ? 'default' : nameOf(specifier.imported);
        if (names.has(name)) return [];
        const message = `${path} doesn't export ${name}, which is imported`;
        return [{ file: script.file, line: lineOf(script, specifier), message }];
      });
    }),
  );

const nameOf = (node: AnyNode): string =>
  node.type === 'Identifier' ? node.name : (readText(node) ?? '');

/** Undefined if the module passes on everything from another one. */
function listExports({ nodes }: PageScript): Set<string> | undefined {
  const names = new Set<string>();
  for (const node of nodes) {
    if (node.type === 'ExportDefaultDeclaration') names.add('default');
    if (node.type === 'ExportAllDeclaration') {
      if (!node.exported) return undefined;
      names.add(nameOf(node.exported));
    }
    if (node.type !== 'ExportNamedDeclaration') continue;
    for (const { exported } of node.specifiers) names.add(nameOf(exported));
    const { declaration } = node;
    if (declaration?.type === 'VariableDeclaration') {
      for (const { id } of declaration.declarations) {
        // Names in a pattern are rare here: leave the module alone.
        if (id.type !== 'Identifier') return undefined;
        names.add(id.name);
      }
    } else if (declaration?.id) names.add(declaration.id.name);
  }
  return names;
}
