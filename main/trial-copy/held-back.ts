// Which requests may leave a trial copy.
import type { TrialCopyData } from '../app-home/trial-copies.ts';

const readingMethods = ['GET', 'HEAD', 'OPTIONS'];
/** Parts of host names that name no service. */
const commonLabels = /^(?:api|app|com|dev|net|org|web|www|data|test)$/;

/**
 * A request that changes something at a server only passes for a new app whose request names that
 * server: by its host, or by its name as in "send it to Gitea".
 */
export function mayChangeServer(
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
