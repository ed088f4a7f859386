// Carries one reply into a chat: a post that is edited in place, followed by the answer's files.
import { randomUUID } from 'node:crypto';
import { statSync } from 'node:fs';
import { basename } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { extractLarkApiCode, type LarkClient, type LarkSendFn } from '@kivostrell/feishu-bridge';
import { sanitizeFileName } from '@kivostrell/node-kit/file-name';
import { messageOf } from '../../../contracts/message-of.ts';
import type { OpenItems } from '../../im/open-items.ts';
import {
  type ParsedOutbound,
  type ParsedOutboundFile,
  parseKivoAgentOutbound,
} from '../../im/outbound-files.ts';
import { getImTranslator } from '../../im/texts.ts';
import { type FeishuCredentials, readFeishuConfig } from '../config.ts';
import { httpStatusOf, makeLarkClient, segment } from './client.ts';
import {
  buildMarkdownContent,
  createMessage,
  isImagePath,
  type NewMessage,
  uploadFile,
  uploadImage,
} from './messages.ts';
import { mapFeishuErrorToSendError, type RateLimitBackoff } from './send-errors.ts';
import { splitIntoPosts } from './split-post.ts';

type SendInput = Parameters<LarkSendFn>[0];

export interface OpenReply {
  appId: string;
  chatId: string;
  rootId?: string | undefined;
  /** The post in which the reply is shown, once there is one. */
  messageId?: string;
  /** Set as soon as the agent has finished. Its delivery can take hours. */
  answer?: ParsedOutbound;
}

/** With pauses of 2, 6, 18 and 54 s, an answer outlives refusals of about a minute. */
const MAX_REFUSALS = 5;
/** Without a network, it waits for about a day: nobody would learn that it was lost. */
const MAX_FINAL_ATTEMPTS = 1440;
const PAUSE_GROWTH = 3;
const MAX_GROWN_PAUSE_MS = 60_000;

export function createLarkSender(
  credentials: FeishuCredentials,
  backoff?: RateLimitBackoff,
  openReplies?: OpenItems<OpenReply>,
): { send: LarkSendFn } {
  const client = makeLarkClient(credentials);
  const slots = new Map<string, { reply: Reply; queue: Promise<void> }>();
  return {
    send(input) {
      const { chatId = '', rootId, threadId } = input.ctx;
      const key = input.messageId ?? `${chatId}::${rootId ?? threadId ?? ''}`;
      const previous = slots.get(key);
      const { appId } = credentials;
      const reply =
        previous?.reply ?? new Reply(client, { appId, chatId, rootId }, backoff, openReplies);
      const queue = Promise.resolve(previous?.queue)
        .then(() => {
          if (!input.final) openReplies?.add(reply.record);
          return reply.apply(input);
        })
        .finally(() => {
          if (input.final) openReplies?.delete(reply.record);
        })
        .catch((error) => console.error('[lark-sender] send failed:', messageOf(error)));
      if (input.final) slots.delete(key);
      else slots.set(key, { reply, queue });
      return queue;
    },
  };
}

/** For the reply of a program that has ended before it was delivered. Never rejects. */
export async function finishReply(
  credentials: FeishuCredentials,
  left: OpenReply,
  openReplies: OpenItems<OpenReply>,
): Promise<void> {
  openReplies.add(left);
  await new Reply(makeLarkClient(credentials), left)
    .finish(left.answer)
    .catch((error) => console.warn('[lark-sender] a reply was not finished:', messageOf(error)));
  openReplies.delete(left);
}

class Reply {
  readonly #client: LarkClient;
  readonly #backoff: RateLimitBackoff | undefined;
  readonly #openReplies: OpenItems<OpenReply> | undefined;
  record: OpenReply;
  /** Repeats the first post under one id: if it had arrived after all, the platform names it again. */
  readonly #firstPostId = randomUUID();
  #isFirstPostUnconfirmed = false;
  /** Read at the start, since a cancellation can come while the desktop closes. */
  readonly #translator = getImTranslator();
  /** The text of sends without a phase, which shows only with the final one. */
  #buffered = '';

  constructor(
    client: LarkClient,
    record: OpenReply,
    backoff?: RateLimitBackoff,
    openReplies?: OpenItems<OpenReply>,
  ) {
    this.#client = client;
    this.record = record;
    this.#backoff = backoff;
    this.#openReplies = openReplies;
  }

  async apply({ text = '', final, phase, fileLimit }: SendInput): Promise<void> {
    if (!final && (phase === 'placeholder' || phase === 'edit')) return this.#showProgress(text);
    if (!final) this.#buffered += text;
    else if (phase === 'cancel' || phase === 'interrupt') {
      const t = await this.#translator;
      await this.#showFinal(t(phase === 'cancel' ? 'im.cancelled' : 'im.interrupted'));
    } else {
      const answer = parseKivoAgentOutbound(phase ? text : this.#buffered + text, fileLimit);
      this.#note({ answer });
      await this.finish(answer);
    }
  }

  #note(news: Partial<OpenReply>): void {
    const record = { ...this.record, ...news };
    this.#openReplies?.replace(this.record, record);
    this.record = record;
  }

  async #showProgress(text: string): Promise<void> {
    const t = await this.#translator;
    const [beginning = t('im.working')] = splitIntoPosts(text);
    if (this.record.messageId) return editPost(this.#client, this.record.messageId, beginning);
    this.#isFirstPostUnconfirmed = true;
    const content = buildMarkdownContent(beginning);
    this.#note({ messageId: await this.#post('post', content, this.#firstPostId) });
    this.#isFirstPostUnconfirmed = false;
  }

  /** Without an answer, it says that none will come. */
  async finish(answer?: ParsedOutbound): Promise<void> {
    if (!answer) return this.#showFinal((await this.#translator)('im.interrupted'));
    const { text, files } = answer;
    if (!text && files.length === 0) {
      await this.#findFirstPost();
      return this.#recall();
    }
    await this.#showFinal(text || (await this.#translator)('im.seeAttachment'));
    for (const file of files) {
      await this.#sendFile(file).catch((error) => this.#reportFileFailure(file, messageOf(error)));
    }
  }

  /** Its confirmation may have been lost. */
  async #findFirstPost(text = ''): Promise<void> {
    if (this.#isFirstPostUnconfirmed) await this.#showProgress(text).catch(() => {});
  }

  /** A text that cannot be edited in is posted anew, so the chat never keeps half an answer. */
  async #showFinal(text: string): Promise<void> {
    await this.#findFirstPost(text);
    const posts = splitIntoPosts(text);
    if (this.record.messageId && posts.length === 1) {
      try {
        return await editPost(this.#client, this.record.messageId, text);
      } catch (error) {
        console.warn('[lark-sender] final edit refused, posting anew:', messageOf(error));
      }
    }
    for (const post of posts) await this.#postWithRetries('post', buildMarkdownContent(post));
    await this.#recall();
  }

  async #sendFile({ filePath, fileName, isWithheld }: ParsedOutboundFile): Promise<void> {
    if (isWithheld) throw new Error((await this.#translator)('im.fileWithheld'));
    if (!statSync(filePath, { throwIfNoEntry: false })?.isFile()) {
      throw new Error(`file not found: ${filePath}`);
    }
    const type = isImagePath(filePath) ? 'image' : 'file';
    const { mediaId } = await (type === 'image'
      ? uploadImage(this.#client, filePath)
      : uploadFile(this.#client, filePath, sanitizeFileName(fileName || basename(filePath))));
    await this.#postWithRetries(type, JSON.stringify({ [`${type}_key`]: mediaId }));
  }

  async #reportFileFailure({ filePath, fileName }: ParsedOutboundFile, reason: string) {
    console.error('[lark-sender] media send failed:', reason);
    const t = await this.#translator;
    const heading = t('im.fileNotSent', { name: fileName || basename(filePath) });
    const text = `${heading}\n${filePath}\n${reason}`;
    await this.#postWithRetries('text', JSON.stringify({ text }));
  }

  /** A lost streaming edit is replaced by the next one, but a part of the final answer is not. */
  async #postWithRetries(type: NewMessage['type'], content: string): Promise<void> {
    const uuid = randomUUID();
    let refusals = 0;
    for (let attempt = 1; ; attempt++) {
      try {
        await this.#post(type, content, uuid);
        return;
      } catch (error) {
        const { retriable, retryAfterMs } = mapFeishuErrorToSendError(error, {
          backoff: this.#backoff,
        });
        const wasAnswered = (extractLarkApiCode(error) ?? httpStatusOf(error)) !== undefined;
        if (wasAnswered) refusals++;
        // Nobody expects a bot to write hours after it was switched off.
        const isOff = readFeishuConfig()?.enabled === false;
        const maxAttempts = isOff ? MAX_REFUSALS : MAX_FINAL_ATTEMPTS;
        if (!retriable || refusals === MAX_REFUSALS || attempt >= maxAttempts) throw error;
        const floorMs = retryAfterMs ?? 0;
        const grownMs = Math.min(floorMs * PAUSE_GROWTH ** (attempt - 1), MAX_GROWN_PAUSE_MS);
        await sleep(Math.max(floorMs, grownMs));
      }
    }
  }

  async #post(type: NewMessage['type'], content: string, uuid?: string): Promise<string> {
    const { chatId, rootId } = this.record;
    const message = { receiveId: chatId, threadId: rootId, type, content, uuid };
    return (await createMessage(this.#client, message)).messageId;
  }

  async #recall(): Promise<void> {
    if (!this.record.messageId) return;
    // The platform refuses this once its recall window has passed.
    await this.#client
      .request({ method: 'DELETE', url: urlOf(this.record.messageId) })
      .catch(() => {});
  }
}

async function editPost(client: LarkClient, messageId: string, text: string): Promise<void> {
  const data = { msg_type: 'post', content: buildMarkdownContent(text) };
  await client.request({ method: 'PUT', url: urlOf(messageId), data });
}

const urlOf = (messageId: string) => `/open-apis/im/v1/messages/${segment(messageId)}`;
