// Left alone, the bundler makes a file of every module that a lazy screen shares with the first
// screen. Each file costs the first paint a round trip through the main process.
import { basename } from 'node:path';

interface ModuleGraph {
  getModuleInfo(id: string): { isEntry: boolean; importers: string[] } | null;
}

/** Names one chunk for the libraries, and one for our own code, that the same pages start with. */
export function startChunkOf(id: string, graph: ModuleGraph): string | null {
  const isEntry = (one: string) => graph.getModuleInfo(one)?.isEntry;
  const importersOf = (one: string) => graph.getModuleInfo(one)?.importers ?? [];
  // A page's own script renders that page: another page must never import it.
  if (isEntry(id) || importersOf(id).some(isEntry)) return null;

  const above = new Set([id]);
  for (const one of above) for (const importer of importersOf(one)) above.add(importer);
  const pages = [...above].filter(isEntry).map((page) => basename(page, '.html'));
  if (pages.length === 0) return null;
  const kind = /\/(node_modules|packages)\//.test(id) ? 'libraries' : 'code';
  return [...pages.sort(), kind].join('-');
}
