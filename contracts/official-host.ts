// Recognises addresses on the official API host, which serves accounts and the model relay.
import { isLoopbackHost } from '@kivostrell/node-kit/loopback-host';

/**
 * Compares the whole host name: a prefix match would accept look-alike hosts. On loopback the port
 * counts too, because other ports belong to unrelated programs.
 */
export function isOnOfficialHost(address: string, officialOrigin: string): boolean {
  const [url, official] = [URL.parse(address), URL.parse(officialOrigin)];
  if (!url || !official) return false;
  const part = isLoopbackHost(official.hostname) ? 'host' : 'hostname';
  return url[part] === official[part];
}
