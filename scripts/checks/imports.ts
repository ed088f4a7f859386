// Checks the import rules of ARCHITECTURE.md: processes and pages meet only in `contracts`, and the
// subsystems of one process form no cycles. Dynamic and type-only imports count like any other.
// Every subsystem has a row in its table.
import { globSync, readFileSync } from 'node:fs';
import { posix, sep } from 'node:path';

interface Import {
  file: string;
  /** The imported path, relative to the repository. */
  target: string;
}

const mayImport: Record<string, string[]> = {
  contracts: ['packages'],
  main: ['contracts', 'packages'],
  src: ['contracts', 'packages'],
  'sdk-iframe': ['contracts', 'packages'],
  packages: [],
  'packages/kivostrell-cli': ['contracts'],
  'packages/marketplace-service': ['contracts'],
  'packages/model-catalog': ['resources'],
};
const layeredRoots = ['main', 'src', 'sdk-iframe'];
const importPattern = /(?:from|import)\s*\(?\s*['"](\.[^'"\n]*)['"]/g;

const sources = globSync('{contracts,main,src,sdk-iframe,packages}/**/*.{ts,tsx,mjs}', {
  exclude: ['**/node_modules/**'],
}).map((path) => ({ file: path.replaceAll(sep, '/'), text: readFileSync(path, 'utf8') }));
const imports = sources.flatMap(({ file, text }) =>
  [...text.matchAll(importPattern)].map(([, specifier = '']) => ({
    file,
    target: posix.join(posix.dirname(file), specifier),
  })),
);

const problems = [
  ...imports.flatMap(checkBoundary),
  ...imports.flatMap(checkFoundation),
  ...sources.flatMap(checkWiring),
  ...findCycles(imports),
  ...findUnlisted(),
];
if (problems.length > 0) {
  console.error(problems.join('\n'));
  process.exit(1);
}

function checkBoundary({ file, target }: Import): string[] {
  const own = projectOf(file);
  const allowed = mayImport[own] ?? mayImport[rootOf(file)] ?? [];
  const open = isTest(file) ? [...allowed, 'testing'] : allowed;
  if (projectOf(target) === own || open.includes(rootOf(target))) return [];
  return [`${file} imports ${target}: ${own} may import ${open.join(', ') || 'packages by name'}`];
}

function checkFoundation({ file, target }: Import): string[] {
  const leavesCore =
    subsystemOf(file) === 'main/core' &&
    rootOf(target) === 'main' &&
    subsystemOf(target) !== 'main/core';
  return leavesCore && !isTest(file)
    ? [`${file} imports ${target}: main/core may import nothing else in main`]
    : [];
}

function checkWiring({ file, text }: { file: string; text: string }): string[] {
  const mayConnect = isTest(file) || file === 'main/wiring.ts' || file === 'main/core/ports.ts';
  return !mayConnect && text.includes('connectPorts(')
    ? [`${file} connects ports: only main/wiring.ts and tests may`]
    : [];
}

/** Reports each cycle with one example import per edge. Tests may import any subsystem. */
function findCycles(all: Import[]): string[] {
  const graph = new Map<string, Map<string, Import>>();
  for (const edge of all) {
    const root = rootOf(edge.file);
    if (isTest(edge.file) || !layeredRoots.includes(root) || rootOf(edge.target) !== root) continue;
    const [from, to] = [subsystemOf(edge.file), subsystemOf(edge.target)];
    if (from !== to) graph.set(from, (graph.get(from) ?? new Map()).set(to, edge));
  }

  const cycles: string[] = [];
  const visited = new Set<string>();
  const visit = (node: string, path: Import[]): void => {
    const start = path.findIndex(({ file }) => subsystemOf(file) === node);
    if (start >= 0) {
      const edges = path.slice(start).map(({ file, target }) => `  ${file} imports ${target}`);
      cycles.push(['Import cycle between subsystems:', ...edges].join('\n'));
    }
    if (visited.has(node)) return;
    visited.add(node);
    for (const [next, edge] of graph.get(node) ?? []) visit(next, [...path, edge]);
  };
  for (const node of graph.keys()) visit(node, []);
  return cycles;
}

function findUnlisted(): string[] {
  const guide = readFileSync('ARCHITECTURE.md', 'utf8');
  const folders = new Set(sources.map(({ file }) => posix.dirname(file)).map(subsystemOf));
  return [...folders]
    .filter((folder) => folder.includes('/') && rootOf(folder) !== 'contracts')
    .filter((folder) => !guide.includes(`| \`${folder}\` `))
    .map((folder) => `${folder} has no row in the table under "Layers" in ARCHITECTURE.md`);
}

function isTest(file: string): boolean {
  return file.includes('.test.');
}

function rootOf(path: string): string {
  return path.split('/')[0] ?? '';
}

/** A folder directly below a root. A file directly below it counts as a subsystem of its own. */
function subsystemOf(path: string): string {
  return path.split('/').slice(0, 2).join('/');
}

function projectOf(path: string): string {
  return rootOf(path) === 'packages' ? subsystemOf(path) : rootOf(path);
}
