// The authoring server's address, which changes whenever the server starts again.
import { create } from 'zustand';
import {
  bearerHeader,
  type SdkIframeServerInfo,
} from '../../../../contracts/authoring/server-routes.ts';
import { messageOf } from '../../../../contracts/message-of.ts';
import { desktopAPI } from '../../../desktop-api.ts';
import { t } from '../../../store/translate.ts';

const HEALTH_INTERVAL_MS = 2000;

export const useAuthoringServer = create<{
  server?: SdkIframeServerInfo | undefined;
  /** Why the last start failed. */
  error?: string | undefined;
}>(() => ({}));

let pending: Promise<SdkIframeServerInfo | undefined> | undefined;

/** Undefined when the server cannot be started. Concurrent callers share one request. */
export function ensureAuthoringServer(): Promise<SdkIframeServerInfo | undefined> {
  pending ??= requestServer().finally(() => {
    pending = undefined;
  });
  return pending;
}

async function requestServer(): Promise<SdkIframeServerInfo | undefined> {
  useAuthoringServer.setState({ error: undefined });
  try {
    const flags = await desktopAPI()
      ?.flagsGet?.()
      .catch(() => undefined);
    const isEnabled = flags?.KIVO_SDK_IFRAME_ENABLED !== false;
    const reply = isEnabled ? await desktopAPI()?.ensureSdkIframeServer?.() : undefined;
    if (!reply?.ok) throw new Error(reply?.error ?? t('authoring.disabled'));
    const server = { url: reply.url, token: reply.token, agent: reply.agent };
    useAuthoringServer.setState({ server });
    return server;
  } catch (error) {
    console.warn('[SdkIframeChat] ensure SDK iframe server failed:', messageOf(error));
    useAuthoringServer.setState({ server: undefined, error: messageOf(error) });
    return undefined;
  }
}

/** Starts the server, and starts it again if it dies before the returned function is called. */
export function keepServerRunning(): () => void {
  void ensureAuthoringServer();
  let isChecking = false;
  const timer = setInterval(async () => {
    const { server } = useAuthoringServer.getState();
    if (!server || isChecking) return;
    isChecking = true;
    // Only a refusal counts: a busy server may be slow to answer.
    const headers = bearerHeader(server.token);
    const response = await fetch(`${server.url}/api/health`, { headers }).catch(() => undefined);
    if (!response?.ok) await ensureAuthoringServer();
    isChecking = false;
  }, HEALTH_INTERVAL_MS);
  return () => clearInterval(timer);
}
