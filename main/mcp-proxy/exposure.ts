// Holds outside clients of an app's public tools until the user has decided. An approval lasts; a
// refusal only turns away the clients that are waiting.
import type { ExposureRequest } from '../../contracts/ipc/app-tools.ts';
import { getMainWindow } from '../core/main-window.ts';
import { pushToShell } from '../ipc/push.ts';
import { getToolGrants } from './tool-grants.ts';

const waiting = new Set<{ appId: string; resolve(isApproved: boolean): void }>();

const grantFor = (appId: string) => ({ appId, subject: 'outside-clients' });

/** `signal` aborts when the client gives up. */
export async function admitOutsideClient(
  request: ExposureRequest,
  signal: AbortSignal,
): Promise<boolean> {
  if (getToolGrants().has(grantFor(request.appId))) return true;
  if (!getMainWindow() || signal.aborted) return false;
  const { promise, resolve } = Promise.withResolvers<boolean>();
  const client = { appId: request.appId, resolve };
  waiting.add(client);
  signal.addEventListener('abort', () => resolve(false));
  pushToShell('kivoagent:mcp:exposure-request', request);
  return promise.finally(() => waiting.delete(client));
}

export function decideExposure(appId: string, isApproved: boolean): void {
  if (isApproved) getToolGrants().add(grantFor(appId), 'always');
  for (const client of waiting) if (client.appId === appId) client.resolve(isApproved);
}
