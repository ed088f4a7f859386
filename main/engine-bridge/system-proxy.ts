import { createProxyResolver } from '@kivostrell/kivoagent/model/system-proxy';
import { findDesktop } from '../core/desktop.ts';

/** Undefined where the desktop can't tell; the engine then follows the proxy variables. */
export function findSystemProxyResolver() {
  const session = findDesktop()?.defaultSession;
  return session && createProxyResolver((url) => session.resolveProxy(url));
}
