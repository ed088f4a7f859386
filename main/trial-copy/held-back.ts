// Which requests may leave a trial copy.
import { lookup } from 'node:dns/promises';
import { networkCapabilityForUrl, networkSegmentOf } from '@kivostrell/node-kit/address-guard';
import type { TrialCopyData } from '../app-home/trial-copies.ts';

const readingMethods = ['GET', 'HEAD', 'OPTIONS'];
/** Parts of host names that name no service. */
const commonLabels = /^(?:api|app|com|dev|net|org|web|www|data|test)$/;

/**
 * On this computer and in the home network, a plain GET may switch a lamp. Only what the page has
 * requested as it loaded is let out there, and nothing that a test's clicks cause.
 */
export function mayLeave(
  copy: Pick<TrialCopyData, 'newAppRequest' | 'isLoading' | 'loadRequests'>,
  method: string,
  address: string,
  isAtHome = networkCapabilityForUrl(address) !== undefined,
): boolean {
  if (!mayChangeServer(copy, method, address)) return false;
  const request = `${method} ${address}`;
  if (copy.isLoading) copy.loadRequests.add(request);
  return !isAtHome || copy.loadRequests.has(request);
}

/** Also for a name that only the home network knows. */
export async function isHomeAddress(address: string): Promise<boolean> {
  if (networkCapabilityForUrl(address)) return true;
  const host = URL.parse(address)?.hostname ?? '';
  const found = await lookup(host).catch(() => undefined);
  return found !== undefined && networkSegmentOf(found.address) !== 'public';
}

/**
 * A request that changes something at a server only passes for a new app whose request names that
 * server: by its host, or by its name as in "send it to Gitea".
 */
function mayChangeServer(
  { newAppRequest = '' }: Pick<TrialCopyData, 'newAppRequest'>,
  method: string,
  address: string,
): boolean {
  if (readingMethods.includes(method.toUpperCase())) return true;
  const url = URL.parse(address);
  if (!url || newAppRequest === '') return false;
  const request = newAppRequest.toLowerCase();
  if (request.includes(url.host)) return true;
  const names = url.hostname.split('.').slice(0, -1);
  const isNamed = (name: string) =>
    name.length > 2 &&
    !commonLabels.test(name) &&
    /[a-z]/.test(name) &&
    new RegExp(`(?<![a-z0-9])${RegExp.escape(name)}(?![a-z0-9])`).test(request);
  return names.some(isNamed);
}
