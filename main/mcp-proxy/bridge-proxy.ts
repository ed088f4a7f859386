// Runs a tool call in the app's page, for apps that ship no server.
import { setTimeout as sleep } from 'node:timers/promises';
import {
  type InvokeEnvelope,
  type InvokeResponse,
  invokeFailure,
} from '../../contracts/mcp/invoke.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { hasServedApp } from '../app-content/served-folder.ts';
import { getAppViewManager } from '../app-views/current-manager.ts';
import { type FramedPage, findReadyFramedPage } from '../app-views/framed-pages.ts';
import { msUntilReady } from '../app-views/page/readiness.ts';
import type { AppViewEntry } from '../app-views/view-entry.ts';
import { readServerError } from './errors.ts';
import { callFramedTool, type PageAnswer } from './framed-tools.ts';
import { TOOL_CALL_EVENT } from './page/tool-errors.ts';
import { noteRunningCall } from './page-activity.ts';

export const REPLY_TIMEOUT_MS = 60_000;

/**
 * The page that runs the app's tools, once it can take calls: the one that the user has in a frame, else
 * the app's view, loaded in the background if need be.
 */
export async function findReadyPage(appId: string): Promise<FramedPage | AppViewEntry | undefined> {
  const manager = getAppViewManager();
  try {
    const framed = await findReadyFramedPage(appId);
    if (framed) return framed;
    if (!manager || !(manager.getViewEntry(appId) ?? (await hasServedApp(appId)))) return undefined;
    const entry = await manager.ensureAppLoaded(appId);
    // Another publisher's branch under review must neither see nor answer the app's calls.
    if (entry.dataId !== appId) return undefined;
    const waitMs = msUntilReady(entry);
    if (waitMs <= 0) return entry;
    await sleep(waitMs);
    // Another load may have begun meanwhile.
    return await findReadyPage(appId);
  } catch (error) {
    console.warn(`[bridge-proxy] background materialize failed for ${appId}:`, messageOf(error));
    return undefined;
  }
}

/** Never rejects. The signal only keeps a call from being sent: the page cannot be told to stop. */
export async function bridgeProxyDispatch(
  appId: string,
  envelope: InvokeEnvelope,
  signal?: AbortSignal,
  timeoutMs = REPLY_TIMEOUT_MS,
): Promise<InvokeResponse> {
  const { invokeId } = envelope;
  const crashed = (detail: string) =>
    invokeFailure(invokeId, 'SANDBOX_CRASHED', `bridge-proxy: ${detail}`);
  let script: string;
  try {
    script = buildDispatchScript(envelope);
  } catch (error) {
    return crashed(`args are not serializable: ${messageOf(error)}`);
  }

  const page = await findReadyPage(appId);
  if (signal?.aborted) return invokeFailure(invokeId, 'HANDLER_TIMEOUT', 'aborted before send');
  if (!page) {
    return crashed(
      `WCV not loaded for ${appId} — open the app in Desktop before invoking its manifest.exports[] tools`,
    );
  }

  // Timed here, because a page that is stuck in a loop runs no timers.
  const late = Promise.withResolvers<undefined>();
  const timer = setTimeout(late.resolve, timeoutMs);
  const noteEnd = noteRunningCall(page);
  try {
    const running =
      'view' in page
        ? page.page.run<PageAnswer>(script, { asUser: true })
        : callFramedTool(page, envelope);
    const answer = await Promise.race([running, late.promise]);
    if (answer?.error !== undefined) {
      return { invokeId, state: 'error', error: readServerError(answer.error) };
    }
    if (answer) return { invokeId, state: 'ok', result: answer.result };
    const message = `bridge-proxy: handler did not respond within ${timeoutMs}ms`;
    return invokeFailure(invokeId, 'HANDLER_TIMEOUT', message);
  } catch (error) {
    return crashed(`page-world dispatch failed: ${messageOf(error)}`);
  } finally {
    noteEnd();
    clearTimeout(timer);
  }
}

function buildDispatchScript({ toolName: name, args = null }: InvokeEnvelope): string {
  // Parsed in the page: as an object literal, a "__proto__" key would set the prototype.
  const call = JSON.stringify(JSON.stringify({ name, args }));
  return `new Promise((settle) => {
    const reject = (error) => settle({ error: String(error?.message || error) });
    const answer = async (value) => ({ result: await value });
    const resolve = (value) => void answer(value).then(settle, reject);
    const detail = { ...JSON.parse(${call}), resolve, reject };
    window.dispatchEvent(new CustomEvent('${TOOL_CALL_EVENT}', { detail }));
  })`;
}
