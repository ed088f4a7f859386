// Tool calls in framed pages, which the main process reaches only by messages.
import { randomUUID } from 'node:crypto';
import type { PageToolReply } from '../../contracts/ipc/app-tools.ts';
import type { InvokeEnvelope } from '../../contracts/mcp/invoke.ts';
import { isRecord } from '../../contracts/records.ts';
import type { FramedPage } from '../app-views/framed-pages.ts';
import type { Caller } from '../ipc/registry.ts';

export interface PageAnswer {
  result?: unknown;
  /** The tool has thrown this. */
  error?: string;
}

interface RunningCall extends PromiseWithResolvers<PageAnswer> {
  frameId: string;
}

const runningCalls = new Map<string, RunningCall>();

/** Rejects when the page goes. The page itself answers a call that its tool forgets. */
export function callFramedTool(
  page: FramedPage,
  { toolName: name, args = null }: InvokeEnvelope,
): Promise<PageAnswer> {
  const invokeId = randomUUID();
  const call = Promise.withResolvers<PageAnswer>();
  const fail = () => call.reject(new Error('the page is gone'));
  const stopWatching = page.onGone(fail);
  runningCalls.set(invokeId, { ...call, frameId: page.frameId });
  if (!page.send('kivostrell:agent:invoke-tool', { invokeId, name, args })) fail();
  return call.promise.finally(() => {
    stopWatching();
    runningCalls.delete(invokeId);
  });
}

export function receiveToolReply({ frameId }: Caller, reply: PageToolReply): void {
  const call = isRecord(reply) ? runningCalls.get(String(reply.invokeId)) : undefined;
  if (call?.frameId !== frameId) return;
  if ('error' in reply) call.resolve({ error: String(reply.error?.message) });
  else call.resolve({ result: reply.result });
}
