// The requests that are waiting for the user in the shell's pre-authorization dialog.
import { randomUUID } from 'node:crypto';
import type { PreauthRequest } from '../../contracts/ipc/runtime.ts';
import type { CronPreauthFingerprint } from '../../contracts/mcp-export/install-check.ts';
import { pushToShell } from '../ipc/push.ts';
import type { Caller } from '../ipc/registry.ts';

type Answer = CronPreauthFingerprint | undefined;

const waiting = new Map<string, { request: PreauthRequest; resolve(answer: Answer): void }>();

export const listPreauthRequests = () => [...waiting.values()].map(({ request }) => request);

/** Resolves to undefined if the user cancels or the asking page, if any, goes away. */
export function askForPreauth(
  question: Omit<PreauthRequest, 'requestId'>,
  frame?: Caller,
): Promise<Answer> {
  const requestId = randomUUID();
  const { promise, resolve } = Promise.withResolvers<Answer>();
  waiting.set(requestId, { request: { ...question, requestId }, resolve });
  pushToShell('kivoagent:cron:preauth-requests', listPreauthRequests());
  return promise.finally(frame?.onGone(() => answerPreauthRequest(requestId)));
}

export function answerPreauthRequest(requestId: string, answer?: Answer): void {
  waiting.get(requestId)?.resolve(answer);
  if (waiting.delete(requestId)) {
    pushToShell('kivoagent:cron:preauth-requests', listPreauthRequests());
  }
}
