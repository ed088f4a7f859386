// Service workers of apps run, but get no requests. The browser cannot load a page that its worker
// lets pass, and a worker's cache would hide every change of the app, which is never offline anyway.
import { readFile } from 'node:fs/promises';
import { contentTypeOf } from './files.ts';

/** Also for the modules that such a worker imports. */
export const isServiceWorkerRequest = ({ headers }: Request): boolean =>
  headers.get('sec-fetch-dest') === 'serviceworker';

export async function serveServiceWorker(
  file: string,
  headers: Record<string, string>,
): Promise<Response> {
  // On the first line, so that errors name the right one.
  const guard = `(${ignoreFetchEvents})();`.replace(/\s+/g, ' ');
  return new Response(guard + (await readFile(file, 'utf8')), {
    headers: { 'cache-control': 'no-cache', ...headers, 'content-type': contentTypeOf(file) },
  });
}

/** The browser asks no worker that has no listener for these events. */
function ignoreFetchEvents(): void {
  const add = self.addEventListener;
  self.addEventListener = (type: string, ...rest: unknown[]) => {
    if (type !== 'fetch') Reflect.apply(add, self, [type, ...rest]);
  };
  Object.defineProperty(self, 'onfetch', { value: null, writable: true });
}
