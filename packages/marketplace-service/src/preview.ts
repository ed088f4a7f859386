// Runs a release in the browser. That is a stranger's code, so it gets an opaque origin, in which it
// cannot act as the marketplace page, and no network.
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { readAppV2Manifest } from '../../../contracts/package/app-dir-reader.ts';
import { queryEmptyDatabase } from '../../../contracts/page-runtime/empty-database.ts';
import { placeInHead } from '../../../contracts/page-runtime/place-in-head.ts';
import { generateRuntimeScriptBlock } from '../../../contracts/page-runtime/state-runtime.ts';
import { exposeStubBridge } from '../../../contracts/page-runtime/stub-bridge.ts';
import {
  generateAccentStyleBlock,
  generateFontStyleBlock,
  generateThemeStyleBlock,
  generateToolkitStyleBlock,
} from '../../../contracts/theme/style-blocks.ts';
import { serveFile } from './files.ts';

const headers = {
  'content-security-policy':
    "sandbox allow-scripts; default-src 'self' 'unsafe-inline' 'unsafe-eval' data: blob:; connect-src data: blob:; form-action 'none'",
  // Modules and fonts are cross-origin requests for such a page.
  'access-control-allow-origin': '*',
};

/** A page with an opaque origin has no storage of its own. */
const stubs = `<script>(() => {
  const storeOf = (map) => ({
    getItem: (key) => map.get(key) ?? null,
    setItem: (key, value) => void map.set(key, value),
    removeItem: (key) => void map.delete(key),
    clear: () => map.clear(),
  });
  for (const name of ['localStorage', 'sessionStorage']) {
    Object.defineProperty(window, name, { value: storeOf(new Map()) });
  }
  (${exposeStubBridge})(${queryEmptyDatabase}, {});
})();</script>`;

/** The styles and the state runtime that a desktop gives every app page. */
const hostElements = [
  stubs,
  generateFontStyleBlock(),
  generateThemeStyleBlock(),
  generateToolkitStyleBlock(),
  generateRuntimeScriptBlock(),
].join('\n');

export async function servePreviewFile(folder: string, entry: string, path: string) {
  if (path !== entry) return serveFile(folder, path, headers);
  const page = await readFile(join(folder, entry), 'utf8');
  const accent = generateAccentStyleBlock(readAppV2Manifest(folder) ?? {});
  return new Response(placeInHead(page, hostElements + accent), {
    headers: { ...headers, 'content-type': 'text/html; charset=utf-8' },
  });
}
