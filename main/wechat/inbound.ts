// Receives the bot's messages by long poll, and turns the owner's into text for the agent.
import { randomUUID } from 'node:crypto';
import { setTimeout as sleep } from 'node:timers/promises';
import { sniffImageMime } from '@kivostrell/kivoagent/images';
import { withoutOrder } from '@kivostrell/kivoagent/run/words';
import { messageOf } from '../../contracts/message-of.ts';
import { saveInboundFile } from '../im/inbound-files.ts';
import { noticeSleep } from '../im/power.ts';
import { readSyncBuf, type WechatRuntimeConfig, writeSyncBuf } from './config.ts';
import {
  apiPostJson,
  downloadWechatMedia,
  isTimeout,
  LONG_POLL_TIMEOUT_MS,
  WECHAT_MESSAGE_FROM_BOT,
  type WechatItem,
  type WechatUpdateMessage,
} from './wire.ts';

export interface WechatInboundMessage {
  wechatMessageId: string;
  /** Empty if there is nothing to answer. */
  userText: string;
  /** A text that the agent had read may have asked for it. */
  holdsOthersText?: boolean;
  /** The service doesn't tell, so this is when it arrived, or `unknown` after a gap. */
  writtenAt?: number | 'unknown';
  /** Every answer carries the `contextToken` back. */
  ctx: { accountId: string; chatId: string; contextToken?: string | undefined };
}

const MIN_POLL_INTERVAL_MS = 1000;
const MIN_GAP_MS = 120_000;

const nothing = {};
/** When the service last answered a poll, of any connection. */
let answeredAt = 0;

interface Updates {
  msgs: WechatUpdateMessage[];
  get_updates_buf: string;
}

interface PollOptions {
  signal: AbortSignal;
  /** Asked before each poll: a new login to the same account replaces the token. */
  getRuntime(): WechatRuntimeConfig;
  onAnswered(): void;
  /** The service will not deliver it again, and its files can take minutes. */
  onArrival(ctx: WechatInboundMessage['ctx']): void;
  onMessage(message: WechatInboundMessage): void;
}

/** Runs until the signal aborts or a poll fails, and rejects with that failure. */
export async function pollLoop({
  signal,
  getRuntime,
  onAnswered,
  onArrival,
  onMessage,
}: PollOptions) {
  let buffer = readSyncBuf(getRuntime().accountId);
  let saved = buffer;
  while (!signal.aborted) {
    const runtime = getRuntime();
    const options = { timeoutMs: LONG_POLL_TIMEOUT_MS + 5000, signal };
    const body = { get_updates_buf: buffer };
    const askedAt = performance.now();
    const updates = await apiPostJson<Updates>(runtime, 'getupdates', body, options).catch(
      (error): Partial<Updates> => {
        if (isTimeout(error) || signal.aborted) return nothing;
        throw error;
      },
    );
    noticeSleep();
    // The next loop asks again from the saved buffer, so nothing is lost here.
    if (signal.aborted) return;
    if (typeof updates.get_updates_buf === 'string') buffer = updates.get_updates_buf;
    try {
      if (buffer !== saved) writeSyncBuf(runtime.accountId, buffer);
      saved = buffer;
    } catch (error) {
      // The disk is full, as the agent's answers say. The next poll tries again.
      console.warn('[wechat-bridge] the received messages were not noted:', messageOf(error));
    }
    onAnswered();
    // The service may answer without holding the poll, for example when it is overloaded.
    const wasHeld = performance.now() - askedAt >= MIN_POLL_INTERVAL_MS;
    const now = Date.now();
    const writtenAt = wasHeld || now - answeredAt < MIN_GAP_MS ? now : 'unknown';
    if (updates !== nothing) answeredAt = now;
    const arrived = (updates.msgs ?? []).flatMap((raw) => {
      const ctx = findOwnChat(runtime, raw);
      return ctx ? { ctx, raw } : [];
    });
    for (const { ctx } of arrived) onArrival(ctx);
    for (const { ctx, raw } of arrived) {
      const texts = await Promise.all((raw.item_list ?? []).map(convertItem));
      const userText = texts.join('\n').trim();
      onMessage({ wechatMessageId: idOf(raw), userText, writtenAt, ctx });
    }
    if (!updates.msgs?.length && !wasHeld) {
      await sleep(MIN_POLL_INTERVAL_MS, undefined, { signal }).catch(() => {});
    }
  }
}

const idOf = ({ message_id }: WechatUpdateMessage) => String(message_id ?? randomUUID());

/** Undefined for anyone but the owner, because these runs execute commands unasked. */
function findOwnChat(
  { accountId, userId }: WechatRuntimeConfig,
  raw: WechatUpdateMessage,
): WechatInboundMessage['ctx'] | undefined {
  if (raw.message_type === WECHAT_MESSAGE_FROM_BOT) return undefined;
  if (!userId || raw.from_user_id !== userId) {
    const reason = 'its sender does not own the bot';
    console.warn(`[wechat-bridge] ignored message ${idOf(raw)}: ${reason}`);
    return undefined;
  }
  return { accountId, chatId: userId, contextToken: raw.context_token };
}

async function convertItem(item: WechatItem): Promise<string> {
  if (item.text_item) return item.text_item.text ?? '';
  if (item.voice_item) return item.voice_item.text || '[A voice message without a transcript]';
  const kind = (['image', 'video', 'file'] as const).find((one) => item[`${one}_item`]);
  if (!kind) return '[A message of a type that cannot be read here]';
  try {
    const content = await downloadWechatMedia(item[`${kind}_item`]?.media);
    const name = {
      image: `image${guessImageExtension(content)}`,
      video: 'video.mp4',
      // The agent takes the message for the user's own words, but others have named the file.
      file: withoutOrder(item.file_item?.file_name || 'file.bin'),
    }[kind];
    const path = await saveInboundFile('wechat', name, content);
    return `[Attached ${kind}: original_name: ${JSON.stringify(name)}, path: ${JSON.stringify(path)}]`;
  } catch (error) {
    return `[The ${kind} could not be downloaded: ${messageOf(error)}]`;
  }
}

function guessImageExtension(bytes: Uint8Array): string {
  const image = sniffImageMime(bytes);
  return image.isImage ? image.mediaType.replace('image/', '.').replace('jpeg', 'jpg') : '.png';
}
