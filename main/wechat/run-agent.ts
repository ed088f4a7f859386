// Runs the agent for one message and collects its answer: WeChat cannot edit what was sent.
import { createHash } from 'node:crypto';
import type { FileLimit, Interruption } from '@kivostrell/kivoagent/events';
import { noFiles } from '@kivostrell/kivoagent/files/file-limit';
import { messageOf } from '../../contracts/message-of.ts';
import type { ImBridgeContext } from '../im/bridge-context.ts';
import type { OpenMessage } from '../im/chat-control.ts';
import { getImTranslator } from '../im/texts.ts';
import type { WechatInboundMessage } from './inbound.ts';

export interface WechatBridgeContext extends ImBridgeContext {
  idleTimeoutMs?: number;
  /** After this long, a message that waits for an earlier one gets a notice. */
  waitingNoticeMs?: number;
}

/** A live run sends a heartbeat every 15 s, also during a long command. */
const DEFAULT_IDLE_TIMEOUT_MS = 180_000;

export const getWechatSessionId = ({ accountId, chatId }: WechatInboundMessage['ctx']) =>
  `wechat-${createHash('sha256')
    .update(JSON.stringify([accountId, chatId]))
    .digest('hex')}`;

interface Reply {
  text: string;
  /** Which files it may send, if not any. */
  fileLimit: FileLimit | undefined;
}

/** Resolves to undefined if the run was cancelled. Never rejects. */
export async function runAgent(
  context: WechatBridgeContext,
  { userText, holdsOthersText, writtenAt, ctx }: WechatInboundMessage,
  { command, signal: stopped }: OpenMessage,
  ended: AbortSignal,
): Promise<Reply | undefined> {
  const { idleTimeoutMs = DEFAULT_IDLE_TIMEOUT_MS } = context;
  const cancellation = AbortSignal.any([ended, stopped]);
  const t = await getImTranslator();
  if (cancellation.aborted) return undefined;
  const idle = new AbortController();
  const watchdog = setTimeout(() => {
    console.warn(`[wechat-bridge] idle timeout after ${idleTimeoutMs}ms — aborting run`);
    idle.abort('timeout' satisfies Interruption);
  }, idleTimeoutMs);
  const signal = AbortSignal.any([cancellation, idle.signal]);
  const sessionId = getWechatSessionId(ctx);
  let answer = '';
  let notice: string | undefined;
  let fileLimit: FileLimit | undefined = noFiles;
  try {
    const events = context.engine.run({
      message: userText,
      command,
      appId: context.kivoAppId,
      op: 'chat',
      appDir: context.appDir,
      workspaceDir: context.workspaceDir,
      sessionId,
      ...(holdsOthersText && { heldText: ['outside'] }),
      writtenAt,
      runContext: { source: 'wechat', sessionId, accountId: ctx.accountId, chatId: ctx.chatId },
      signal,
    });
    for await (const event of events) {
      // Read an aborted run to its end, so that the chat's next run finds the session free.
      if (signal.aborted) continue;
      watchdog.refresh();
      if (event.type === 'delta') answer += event.text;
      if (event.type === 'error') {
        notice = [`[error] ${event.error}`, event.recoveryHint].filter(Boolean).join('\n');
      }
      if (event.type !== 'run_ended') continue;
      if (event.reason === 'aborted') return undefined;
      answer = event.finalText || answer;
      fileLimit = event.fileLimit;
      notice = event.reason === 'completed' ? undefined : (notice ?? t('im.unfinished'));
      break;
    }
  } catch (error) {
    notice = `[error] ${messageOf(error)}`;
  } finally {
    clearTimeout(watchdog);
  }
  if (cancellation.aborted) return undefined;
  if (idle.signal.aborted) {
    notice = t(answer ? 'im.stalled' : 'im.stalledEmpty');
  }
  return { text: [answer, notice].filter(Boolean).join('\n\n'), fileLimit };
}
