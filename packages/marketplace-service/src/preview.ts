// Runs a release in the browser. That is a stranger's code, so it gets an opaque origin, in which it
// cannot act as the marketplace page, and no network.
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { serveFile } from './files.ts';

const headers = {
  'content-security-policy':
    "sandbox allow-scripts; default-src 'self' 'unsafe-inline' 'unsafe-eval' data: blob:; connect-src data: blob:; form-action 'none'",
  // Modules and fonts are cross-origin requests for such a page.
  'access-control-allow-origin': '*',
};

/** Storage that lasts as long as the page, and a bridge whose other calls do nothing. */
const standIns = `<script>(() => {
  const storeOf = (map) => ({
    getItem: (key) => map.get(key) ?? null,
    setItem: (key, value) => void map.set(key, value),
    removeItem: (key) => void map.delete(key),
    clear: () => map.clear(),
  });
  for (const name of ['localStorage', 'sessionStorage']) {
    Object.defineProperty(window, name, { value: storeOf(new Map()) });
  }
  const withFallback = (target) => new Proxy(target, {
    get: (known, name) =>
      name in known || name === 'then' ? known[name] : withFallback(async () => null),
  });
  const values = new Map();
  const storage = withFallback({
    get: async (key) => values.get(key) ?? null,
    set: async (key, value) => void values.set(key, value),
    remove: async (key) => void values.delete(key),
    list: async () => [...values.keys()],
  });
  const db = withFallback({ ...storage, query: async () => [] });
  window.kivostrell = withFallback({ storage, db, locale: navigator.language, theme: null });
})();</script>`;

export async function servePreviewFile(folder: string, entry: string, path: string) {
  if (path !== entry) return serveFile(folder, path, headers);
  const page = await readFile(join(folder, entry), 'utf8');
  const html = page.replace(/^(\s*<!doctype[^>]*>)?/i, (doctype) => doctype + standIns);
  return new Response(html, {
    headers: { ...headers, 'content-type': 'text/html; charset=utf-8' },
  });
}
