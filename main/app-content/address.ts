/** What an address of the app-content scheme asks for; the parts of the path are decoded. */
export type ContentAddress =
  { host: 'apps'; appId: string; path: string[] } | { host: 'libs'; path: string[] };

/** Nothing for an address whose parts are more than plain names: no way leads up or elsewhere. */
export function parseContentAddress(address: string): ContentAddress | undefined {
  const url = URL.parse(address);
  if (!url) return undefined;
  const names = url.pathname.split('/').slice(1);
  if (url.host === 'apps' && names.at(-1) === '') names[names.length - 1] = 'index.html';
  const parts = names.map(decodeName);
  if (parts.length === 0 || !parts.every((part) => part !== undefined)) return undefined;
  if (url.host === 'libs') return { host: 'libs', path: parts };
  const [appId, ...path] = parts;
  const isAppFile = url.host === 'apps' && appId !== undefined && path.length > 0;
  return isAppFile && /^[\w.-]+$/.test(appId) ? { host: 'apps', appId, path } : undefined;
}

function decodeName(encoded: string): string | undefined {
  try {
    const name = decodeURIComponent(encoded);
    // A colon names a drive or a hidden stream on Windows, which also drops dots at the end.
    const isPlain = !/^\.*$|[/\\\0]/.test(name);
    const isSafe = process.platform !== 'win32' || !/:|\.$/.test(name);
    return isPlain && isSafe ? name : undefined;
  } catch {
    return undefined;
  }
}
