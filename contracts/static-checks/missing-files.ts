// Scripts and stylesheets that the entry page loads but the app lacks. The browser reports neither to
// a trial load, so the page would be taken for a working one.
import { isRawText, readAttribute, TagReader } from '../markup/tags.ts';
import { type PackageFileMap, textOfFile } from '../package/files.ts';
import { loadPage, type PageManifest, resolvePath } from './load-page.ts';

/** Needs all files of the app. */
export function findMissingFiles(app: PackageFileMap, manifest: PageManifest): string[] {
  const { entry } = manifest;
  const paths = [...loadPage(app, manifest).unknownScripts, ...listStylesheets(app, entry)];
  const isOwn = (path: string) => !/^(?:[a-z][\w+.-]*:|\/\/)/i.test(path);
  return [...new Set(paths)]
    .filter((path) => isOwn(path) && !app.files.has(path))
    .map((path) => {
      const advice = path.startsWith('/') ? `; write its path without the first "/"` : '';
      return `${entry} loads ${path}, which is not among the app's files${advice}`;
    });
}

function listStylesheets(app: PackageFileMap, entry: string): string[] {
  const html = textOfFile(app, entry) ?? '';
  const reader = new TagReader(html, { skipsComments: true });
  const paths: string[] = [];
  for (let tag = reader.next(); tag; tag = reader.next()) {
    if (!tag.isClosing && isRawText(tag.name)) reader.skipRawText(tag.name);
    if (tag.isClosing || tag.name !== 'link') continue;
    const address = readAttribute(html, tag, 'href');
    const isStylesheet = /^stylesheet$/i.test(readAttribute(html, tag, 'rel')?.trim() ?? '');
    if (isStylesheet && address) paths.push(resolvePath(entry, address));
  }
  return paths;
}
