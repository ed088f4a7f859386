import { fetchThroughProxy, setSystemProxyOverride } from '@kivostrell/kivoagent/model/proxy';
import { findSystemProxyResolver } from './system-proxy.ts';

/** Follows the system's proxy settings, also before an engine exists. Follows no redirects. */
export function fetchThroughSystemProxy(url: URL, init: RequestInit): Promise<Response> {
  setSystemProxyOverride(findSystemProxyResolver());
  return fetchThroughProxy(url, init);
}
