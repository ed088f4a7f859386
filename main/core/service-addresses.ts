// Addresses of the makers' services. None has a default; an empty string means "not set".
import { isLoopbackHost } from '../../contracts/official-host.ts';

export const getFeedbackServiceUrl = () =>
  (process.env.KIVOSTRELL_FEEDBACK_API ?? '').replace(/\/+$/, '');

/** Login tokens go to this origin, so plain HTTP is accepted only on loopback. */
export function getOfficialOrigin(): string {
  const url = URL.parse(process.env.KIVOSTRELL_OFFICIAL_API ?? '');
  if (!url) return '';
  const isLocal = url.protocol === 'http:' && isLoopbackHost(url.hostname);
  return url.protocol === 'https:' || isLocal ? url.origin : '';
}
