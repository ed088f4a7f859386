// The questions about installs that wait for the shell's answer. Each shell asks for them as it loads, so
// this must not load the code of installs.
import { randomUUID } from 'node:crypto';
import type { InstallConsentRequest } from '../../contracts/ipc/package-transfer.ts';
import { getMainWindow } from '../core/main-window.ts';
import { pushToShell } from '../ipc/push.ts';

const waiting = new Map<
  string,
  { request: InstallConsentRequest; answer(isApproved: boolean): void }
>();

export function answerConsent(requestId: string, isApproved: boolean): void {
  waiting.get(requestId)?.answer(isApproved === true);
}

/** For a shell that has loaded anew. */
export const pendingConsents = (): InstallConsentRequest[] =>
  [...waiting.values()].map(({ request }) => request);

/** A shell that is missing or closes has declined. */
export async function askShell(
  question: Omit<InstallConsentRequest, 'requestId'>,
): Promise<boolean> {
  const page = getMainWindow()?.page;
  if (!page) return false;
  const request = { ...question, requestId: randomUUID() };
  const { promise, resolve } = Promise.withResolvers<boolean>();
  waiting.set(request.requestId, { request, answer: resolve });
  const stop = page.on('destroyed', () => resolve(false));
  pushToShell('kivo:install:consent-request', request);
  return promise.finally(() => {
    waiting.delete(request.requestId);
    stop();
  });
}
