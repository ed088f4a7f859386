// Delivers apps' messages to a chat: a push only after someone there has clicked the card.
import { createHash, randomUUID } from 'node:crypto';
import type { LarkClient } from '@kivostrell/feishu-bridge';
import type {
  BindingKey,
  OutboundChannel,
  ResolvedSendRequest,
  SendAttachment,
  SendError,
  SenderIdentity,
  SendResult,
  SendTarget,
} from '@kivostrell/kivoagent/types';
import { messageOf } from '../../../contracts/message-of.ts';
import { getImTranslator } from '../../im/texts.ts';
import { listChatMembers } from '../lark/chats.ts';
import {
  buildMarkdownContent,
  createMessage,
  isImagePath,
  type NewMessage,
  uploadFile,
  uploadImage,
} from '../lark/messages.ts';
import {
  DEFAULT_RATE_LIMIT_BACKOFF,
  makeError,
  mapFeishuErrorToSendError,
} from '../lark/send-errors.ts';
import { buildBindingConfirmationCard, parseBindingCardAction } from './binding-card.ts';
import type { ChannelBindingStore } from './binding-store.ts';

interface FeishuOutboundChannelDeps {
  /** Null unless the bot is connected. */
  getClient(): LarkClient | null;
  bindingStore: ChannelBindingStore;
  /** The path of a readable copy. Without it, a message with attachments fails. */
  resolveBlobRef?(blobRef: string): string | Promise<string>;
}

type Part = Pick<NewMessage, 'type' | 'content'>;

const NONCE_LIFETIME_MS = 600_000;
const FEISHU_UUID_MAX = 50;

const clampUuid = (key: string) =>
  key.length <= FEISHU_UUID_MAX ? key : createHash('sha1').update(key).digest('hex');

const failed = (error: SendError): SendResult => ({ ok: false, error });
const retryLater = (message: string) =>
  failed(makeError('SEND_FAILED', message, DEFAULT_RATE_LIMIT_BACKOFF.sendMs));

export class FeishuOutboundChannel implements OutboundChannel {
  readonly channel = 'feishu';
  readonly #deps: FeishuOutboundChannelDeps;
  /** By nonce. Only in memory: after a restart, earlier cards are refused. */
  readonly #openCards = new Map<string, { key: BindingKey; issuedAt: number }>();

  constructor(deps: FeishuOutboundChannelDeps) {
    this.#deps = deps;
  }

  async send(request: ResolvedSendRequest): Promise<SendResult> {
    const client = this.#deps.getClient();
    if (!client) return retryLater('the Feishu bot is not connected');
    const refusal = request.source !== 'reply' && (await this.#checkBinding(request));
    if (refusal) return refusal;

    const { text, card, attachments = [] } = request.payload;
    const parts: Part[] = [];
    if (text) parts.push({ type: 'post', content: buildMarkdownContent(text) });
    if (card) parts.push({ type: 'interactive', content: JSON.stringify(card) });
    if (parts.length === 0) return failed(makeError('INVALID_REQUEST', 'neither text nor card'));
    let phase: 'upload' | 'send' = 'upload';
    try {
      for (const attachment of attachments) parts.push(await this.#upload(client, attachment));
      phase = 'send';
      let messageId = '';
      for (const [index, part] of parts.entries()) {
        // The platform would drop a second message with the first one's id.
        const uuid = clampUuid(index ? `${request.dedupeKey}-${index}` : request.dedupeKey);
        const sent = await createMessage(client, {
          ...part,
          receiveId: request.target.chatId,
          uuid,
        });
        messageId ||= sent.messageId;
      }
      return { ok: true, messageId };
    } catch (error) {
      return failed(mapFeishuErrorToSendError(error, { phase }));
    }
  }

  async probeReachability({ chatId }: SendTarget): Promise<{ reachable: boolean }> {
    const client = this.#deps.getClient();
    const members = client && (await listChatMembers(client, chatId, {}).catch(() => null));
    return { reachable: !!members };
  }

  onRevoke(key: BindingKey): Promise<void> {
    return this.#deps.bindingStore.remove(key);
  }

  async listChats(appId: string): Promise<string[]> {
    const bindings = await this.#deps.bindingStore.list();
    return [...new Set(bindings.flatMap(({ key }) => (key.appId === appId ? key.chatId : [])))];
  }

  /** Without a chat, the consent of all chats. */
  async revokeApp(appId: string, chatId?: string): Promise<void> {
    const isMeant = (key: BindingKey) =>
      key.appId === appId && (chatId ?? key.chatId) === key.chatId;
    for (const [nonce, { key }] of this.#openCards) {
      if (isMeant(key)) this.#openCards.delete(nonce);
    }
    for (const { key } of await this.#deps.bindingStore.list()) {
      if (isMeant(key)) await this.onRevoke(key);
    }
  }

  /** Rejects if the bindings cannot be read. */
  async isBound({ chatId }: SendTarget, { appId }: SenderIdentity): Promise<boolean> {
    return !!(await this.#deps.bindingStore.findActivePush({ appId, chatId }));
  }

  /** Whether the chat has a card for this app that can still be clicked. */
  isAwaitingConfirmation({ chatId }: SendTarget, { appId }: SenderIdentity): boolean {
    this.#dropExpiredCards();
    return [...this.#openCards.values()].some(
      ({ key }) => key.appId === appId && key.chatId === chatId,
    );
  }

  async sendBindingConfirmation(target: SendTarget, sender: SenderIdentity) {
    const client = this.#deps.getClient();
    if (!client) return { delivered: false, reachable: false };
    const { appId, platformUserId, appName } = sender;
    const key = { platformUserId, appId, channel: this.channel, chatId: target.chatId };
    const nonce = randomUUID();
    this.#openCards.set(nonce, { key, issuedAt: Date.now() });
    const t = await getImTranslator();
    const content = JSON.stringify(buildBindingConfirmationCard(key, nonce, t, appName));
    const card = { receiveId: target.chatId, type: 'interactive', content } as const;
    const sent = await createMessage(client, card).catch((error) => {
      console.warn('[feishu-outbound] the confirmation card was not sent:', messageOf(error));
      this.#openCards.delete(nonce);
    });
    return { delivered: !!sent, ...(await this.probeReachability(target)) };
  }

  /** True if the click has made a binding. */
  async finalizeBindingFromCardAction(event: unknown): Promise<boolean> {
    this.#dropExpiredCards();
    const click = parseBindingCardAction(event);
    const card = click && this.#openCards.get(click.nonce);
    if (!click || !card || card.key.chatId !== click.chatId) return false;
    // Before the write, so that a redelivered click finds nothing.
    this.#openCards.delete(click.nonce);
    await this.#deps.bindingStore.put({
      key: { ...card.key, platformUserId: click.operatorOpenId },
      scope: 'push',
      grantedBy: 'user',
      grantedAt: new Date().toISOString(),
    });
    return true;
  }

  async #checkBinding({ sender, target }: ResolvedSendRequest): Promise<SendResult | undefined> {
    try {
      if (await this.isBound(target, sender)) return undefined;
    } catch (error) {
      return retryLater(`the push bindings cannot be read: ${messageOf(error)}`);
    }
    return failed(makeError('UNAUTHORIZED_CHANNEL', 'this chat has not agreed to pushes'));
  }

  async #upload(client: LarkClient, { blobRef, fileName }: SendAttachment): Promise<Part> {
    const path = await this.#deps.resolveBlobRef?.(blobRef);
    if (!path) throw new Error(`the attachment ${blobRef} is not available`);
    const type = isImagePath(fileName ?? path) ? 'image' : 'file';
    const { mediaId } = await (type === 'image'
      ? uploadImage(client, path)
      : uploadFile(client, path, fileName));
    return { type, content: JSON.stringify({ [`${type}_key`]: mediaId }) };
  }

  #dropExpiredCards(): void {
    for (const [nonce, { issuedAt }] of this.#openCards) {
      if (Date.now() - issuedAt >= NONCE_LIFETIME_MS) this.#openCards.delete(nonce);
    }
  }
}
