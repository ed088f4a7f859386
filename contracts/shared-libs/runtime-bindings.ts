import { SHARED_LIBRARY_REGISTRY } from './registry.ts';
import { sharedLibraryUrl } from './script-tags.ts';

/** The contents of a page's global `runtime`: URLs of files that libraries load themselves. */
export function buildRuntimeBindings(): Record<string, string> {
  const bindings: Record<string, string> = {};
  for (const entry of Object.values(SHARED_LIBRARY_REGISTRY)) {
    for (const [name, field] of Object.entries(entry.runtimeBindings ?? {})) {
      const path = entry[field];
      if (path) bindings[name] = sharedLibraryUrl(path);
    }
  }
  return bindings;
}
