import { escapeHtml } from '../escape-html.ts';
import { isRecord, ownValue } from '../records.ts';
import type { CustomSharedLib } from './custom-library.ts';
import { SHARED_LIBRARY_REGISTRY, type SharedLibraryEntry } from './registry.ts';

/** The address at which app pages load a shipped file; `localPath` and `workerPath` name one. */
export function sharedLibraryUrl(localPath: string): string {
  return `kivostrell://libs/${localPath.replace(/^shared-libs\//, '')}`;
}

/** The elements that load these libraries, to be put ahead of the page's own code. */
export function generateSharedLibScriptTags(
  libs: readonly (string | Partial<CustomSharedLib>)[],
): string[] {
  const tags: string[] = [];
  const seen = new Set<string>();
  for (const lib of libs) {
    const id = isRecord(lib) ? lib.id : lib;
    if (typeof id !== 'string' || id === '' || seen.has(id)) continue;
    seen.add(id);
    const entry = ownValue(SHARED_LIBRARY_REGISTRY, id);
    if (entry) tags.push(...curatedTags(entry));
    else if (isRecord(lib)) tags.push(customTag(lib));
  }
  return tags;
}

/**
 * The elements that load custom libraries from the desktop's cache, one text for each. `fileName` is
 * missing if the library is.
 */
export function generateCustomLibScriptTags(
  libs: readonly (CustomSharedLib & { fileName: string | undefined })[],
): string[] {
  return libs.flatMap(({ id, version, global, fileName }) => {
    if (!fileName) return [];
    const src = `kivostrell://libs/custom/${fileName}`;
    const load = scriptTag({ src, 'data-lib': `${id}@${version}` });
    if (!global) return load;
    // A global declared with `const` is not a property of `window`, so assign it.
    return `${load}\n<script>window.${global}??=typeof ${global}==='undefined'?undefined:${global}</script>`;
  });
}

function curatedTags({ id, version, localPath, postInject }: SharedLibraryEntry): string[] {
  const load = scriptTag({ src: sharedLibraryUrl(localPath), 'data-lib': `${id}@${version}` });
  return postInject ? [load, `<script>${postInject}</script>`] : [load];
}

function customTag({ id, version, cdn, integrity }: Partial<CustomSharedLib>): string {
  const attributes = { src: `${cdn}`, 'data-lib': `${id}@${version}`, 'data-custom': 'true' };
  // Browsers verify a cross-origin file's integrity only with `crossorigin="anonymous"`.
  return scriptTag(
    integrity ? { ...attributes, integrity: `${integrity}`, crossorigin: 'anonymous' } : attributes,
  );
}

function scriptTag(attributes: Record<string, string>): string {
  const written = Object.entries(attributes).map(
    ([name, value]) => ` ${name}="${escapeHtml(value)}"`,
  );
  return `<script${written.join('')}></script>`;
}
