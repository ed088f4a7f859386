export const SIBLING_FOLDER = '/.own/';

/**
 * The same-origin path for a custom-scheme URL: `kivostrell://libs/x.js` is
 * `/.own/kivostrell/libs/x.js`. Scripts and requests then need no CORS rules.
 */
export const siblingPath = (address: string) => SIBLING_FOLDER + address.replace('://', '/');

export function fromSiblingPath(path: string): string | undefined {
  if (!path.startsWith(SIBLING_FOLDER)) return undefined;
  return path.slice(SIBLING_FOLDER.length).replace('/', '://');
}

/**
 * Patches `fetch` and `XMLHttpRequest` to accept custom-scheme URLs. Runs in the page's main world.
 */
export function useSiblingPaths(schemes: string[], folder: string): void {
  const lead = (address: unknown) => {
    const text = address instanceof URL ? address.href : address;
    const isOwn =
      typeof text === 'string' && schemes.some((scheme) => text.startsWith(`${scheme}://`));
    return isOwn ? folder + (text as string).replace('://', '/') : address;
  };
  const { fetch } = window;
  window.fetch = function (this: unknown, input, ...rest) {
    return Reflect.apply(fetch, this, [lead(input), ...rest]);
  };
  const { open } = XMLHttpRequest.prototype;
  XMLHttpRequest.prototype.open = function (...[method, address, ...rest]: unknown[]) {
    return Reflect.apply(open, this, [method, lead(address), ...rest]);
  };
}
