// Addresses of the makers' services. None has a default; an empty string means "not set".
import { isLoopbackHost } from '@kivostrell/node-kit/loopback-host';
import { withoutEndSlashes } from '../../contracts/end-slashes.ts';

export const getFeedbackServiceUrl = () =>
  withoutEndSlashes(process.env.KIVOSTRELL_FEEDBACK_API ?? '');

/** The folder with the releases of the desktop itself, with a trailing slash. */
export function getReleasesBase(): string {
  const address = process.env.KIVOSTRELL_UPDATE_URL;
  return address ? address.replace(/(?<!\/)\/*$/, '/') : '';
}

export const getOfficialOrigin = () => toSecureOrigin(process.env.KIVOSTRELL_OFFICIAL_API ?? '');

/** For a service that receives credentials: plain HTTP is accepted only on loopback. */
export function toSecureOrigin(address: string): string {
  const url = URL.parse(address);
  if (!url) return '';
  const isLocal = url.protocol === 'http:' && isLoopbackHost(url.hostname);
  return url.protocol === 'https:' || isLocal ? url.origin : '';
}
