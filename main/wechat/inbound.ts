// Receives the bot's messages by long poll, and turns the owner's into text for the agent.
import { randomUUID } from 'node:crypto';
import { setTimeout as sleep } from 'node:timers/promises';
import { sniffImageMime } from '@kivostrell/kivoagent/images';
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
  userText: string;
  /** A text that the agent had read may have asked for it. */
  holdsOthersText?: boolean;
  /** Every answer carries the `contextToken` back. */
  ctx: { accountId: string; chatId: string; contextToken?: string | undefined };
}

const MIN_POLL_INTERVAL_MS = 1000;

interface Updates {
  msgs: WechatUpdateMessage[];
  get_updates_buf: string;
}

interface PollOptions {
  signal: AbortSignal;
  /** Asked before each poll: a new login to the same account replaces the token. */
  getRuntime(): WechatRuntimeConfig;
  onAnswered(): void;
  onMessage(message: WechatInboundMessage): void;
}

/** Runs until the signal aborts or a poll fails, and rejects with that failure. */
export async function pollLoop({ signal, getRuntime, onAnswered, onMessage }: PollOptions) {
  let buffer = readSyncBuf(getRuntime().accountId);
  while (!signal.aborted) {
    const runtime = getRuntime();
    const options = { timeoutMs: LONG_POLL_TIMEOUT_MS + 5000, signal };
    const body = { get_updates_buf: buffer };
    const askedAt = performance.now();
    const updates = await apiPostJson<Updates>(runtime, 'getupdates', body, options).catch(
      (error): Partial<Updates> => {
        if (isTimeout(error) || signal.aborted) return {};
        throw error;
      },
    );
    noticeSleep();
    // The next loop asks again from the saved buffer, so nothing is lost here.
    if (signal.aborted) return;
    if (typeof updates.get_updates_buf === 'string' && updates.get_updates_buf !== buffer) {
      buffer = updates.get_updates_buf;
      writeSyncBuf(runtime.accountId, buffer);
    }
    onAnswered();
    for (const raw of updates.msgs ?? []) {
      const message = await toInboundMessage(runtime, raw);
      if (message) onMessage(message);
    }
    // The service may answer without holding the poll, for example when it is overloaded.
    const wasHeld = performance.now() - askedAt >= MIN_POLL_INTERVAL_MS;
    if (!updates.msgs?.length && !wasHeld) {
      await sleep(MIN_POLL_INTERVAL_MS, undefined, { signal }).catch(() => {});
    }
  }
}

/** Undefined for anyone but the owner, because these runs execute commands unasked. */
async function toInboundMessage(
  { accountId, userId }: WechatRuntimeConfig,
  raw: WechatUpdateMessage,
): Promise<WechatInboundMessage | undefined> {
  if (raw.message_type === WECHAT_MESSAGE_FROM_BOT) return undefined;
  const wechatMessageId = String(raw.message_id ?? randomUUID());
  if (!userId || raw.from_user_id !== userId) {
    const reason = 'its sender does not own the bot';
    console.warn(`[wechat-bridge] ignored message ${wechatMessageId}: ${reason}`);
    return undefined;
  }
  const userText = (await Promise.all((raw.item_list ?? []).map(convertItem))).join('\n').trim();
  if (!userText) return undefined;
  const ctx = { accountId, chatId: userId, contextToken: raw.context_token };
  return { wechatMessageId, userText, ctx };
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
      file: item.file_item?.file_name || 'file.bin',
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
