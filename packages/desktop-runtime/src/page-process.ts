import type { ProtocolSession } from './browser/protocol.ts';

/**
 * The protocol has no command for a page's process id, but the ids that a page generates have the
 * form `PID.N`. A trace would name it too, but stalls for ten seconds while any page hangs.
 */
export async function findProcessId(protocol: ProtocolSession): Promise<number | undefined> {
  protocol.post('DOM.enable');
  const search = protocol.send('DOM.performSearch', { query: '<no-such-element>' });
  protocol.post('DOM.disable');
  const result = await search.catch(() => undefined);
  return Number.parseInt(result?.searchId, 10) || undefined;
}
