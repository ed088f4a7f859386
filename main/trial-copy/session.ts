// The sessions in which trial copies run: in memory, and nothing leaves them that changes anything.
import type { Page, Session } from '@kivostrell/desktop-runtime/interface';
import { withTimeout } from '@kivostrell/desktop-runtime/timeout';
import { answerBlankPage, handleAppContentRequest } from '../app-content/app-content.ts';
import { APP_CONTENT_SCHEMES } from '../app-content/schemes.ts';
import { resolveServedFolder } from '../app-content/served-folder.ts';
import type { TrialCopyData } from '../app-home/trial-copies.ts';
import { getAppViewManager } from '../app-views/current-manager.ts';
import { getDesktop } from '../core/desktop.ts';
import { mayLeave } from './held-back.ts';
import type { NextDocument } from './web-storage.ts';

const CLEAR_TIMEOUT_MS = 5_000;

/** Reused, because the browser drops open connections while it sets up a new session. */
const idle: Session[] = [];
let count = 0;

export const takeSession = (): Session =>
  idle.pop() ?? getDesktop().session(`trial-copy-${++count}`);

/** Through its last page: without one, the session would have to open others for it. */
export async function clearSession(session: Session, page: Page): Promise<boolean> {
  const clear = async () => {
    // It may save as it unloads.
    await page.load('about:blank');
    await session.clearData();
  };
  return withTimeout(clear(), CLEAR_TIMEOUT_MS, 'no answer').then(
    () => true,
    () => false,
  );
}

export async function returnSession(session: Session, isCleared: boolean): Promise<void> {
  if (!isCleared) await session.clearData();
  idle.push(session);
}

export function confineSession(
  copy: TrialCopyData,
  nextDocument: () => Promise<NextDocument>,
): void {
  const { id, appId, session, newAppRequest, heldBack } = copy;
  const answer = async (request: Request) => {
    const isDocument = /document|frame/.test(request.headers.get('sec-fetch-dest') ?? '');
    const next = isDocument ? await nextDocument() : undefined;
    if (next?.isBlank) return answerBlankPage();
    const hostElements = next?.elements;
    return handleAppContentRequest(request, {
      resolveFolder,
      onRefused: (_, url) => heldBack.add(`GET ${url}`),
      ...(hostElements && { hostElements }),
    });
  };
  const resolveFolder = (asked: string) => resolveServedFolder(asked === appId ? id : asked);
  for (const { name } of APP_CONTENT_SCHEMES) {
    session.handleScheme(name, async (request) => {
      const response = await answer(request);
      // The request filter sees no WebSockets. Those without encryption reach only this computer.
      const webSockets = newAppRequest === undefined ? '' : ' wss:';
      const sources = `'self' kivostrell: http: https: blob: data:${webSockets}`;
      response.headers.append('content-security-policy', `connect-src ${sources}`);
      return response;
    });
  }
  session.handlePermissions(() => false);
  session.filterRequests(({ method, url }) => {
    const passes = !/^https?:/.test(url) || mayLeave(copy, method, url);
    if (!passes) heldBack.add(`${method} ${url}`);
    return passes;
  });
  session.handleDownloads((download) => getAppViewManager()?.acceptDownload(download));
}
