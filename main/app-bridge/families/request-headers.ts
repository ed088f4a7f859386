/** These describe the connection itself, which is ours to manage. */
const reservedHeader =
  /^(host|connection|upgrade|keep-alive|content-length|transfer-encoding|te|expect|proxy-.*|sec-websocket-.*)$/;

/** The headers that an app may set, with names in lower case. */
export function filterHeaders(headers: Record<string, string> = {}): Record<string, string> {
  const entries = Object.entries(headers).map(([name, value]) => [name.toLowerCase(), value]);
  return Object.fromEntries(entries.filter(([name = '']) => !reservedHeader.test(name)));
}
