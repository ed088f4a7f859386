// Sending messages, and listing chats and their members.
import type { FeishuInput } from '../../../contracts/app-bridge/actions/feishu.ts';
import { isOneOf } from '../../../contracts/records.ts';
import {
  createActiveFeishuClient,
  getActiveFeishuCredential,
  getFeishuSupervisor,
} from '../current-bot.ts';
import { listChatMembers, listChats } from '../lark/chats.ts';
import { buildPostContent, createMessage } from '../lark/messages.ts';
import { resolveBotOwner } from '../supervisor.ts';
import { failure, failureOf } from './replies.ts';
import { getConnectorTranslator } from './texts.ts';

const RECEIVE_ID_TYPES = ['open_id', 'user_id', 'chat_id'];

export async function sendFeishuConnectorMessage(input: FeishuInput<'im.sendMessage'>) {
  const { targetId, text = '', card } = input;
  if (!targetId) return failure('missing targetId');
  const hasCard = card !== undefined && card !== null;
  if (!text && !hasCard) return failure('missing text or card');
  const receiveIdType = isOneOf(RECEIVE_ID_TYPES, input.receiveIdType)
    ? input.receiveIdType
    : guessIdType(targetId);
  return createMessage(await requireClient(), {
    receiveId: targetId,
    receiveIdType,
    type: hasCard ? 'interactive' : 'post',
    content: hasCard ? JSON.stringify(card) : buildPostContent(text),
    uuid: input.idempotencyKey,
  }).then(
    ({ chatId, messageId }) => ({
      ok: true as const,
      target_id: targetId,
      targetId,
      receive_id_type: receiveIdType,
      receiveIdType,
      chat_id: chatId,
      chatId,
      message_id: messageId,
      messageId,
    }),
    failureOf('sendConnectorMessage'),
  );
}

async function requireClient() {
  if (getActiveFeishuCredential()) return createActiveFeishuClient();
  const t = await getConnectorTranslator();
  throw new Error(`NOT_BOUND: ${t('binding.notConnected')}`);
}

function guessIdType(targetId: string): string {
  if (targetId.startsWith('ou_')) return 'open_id';
  return targetId.startsWith('oc_') ? 'chat_id' : 'user_id';
}

/** The reply names neither the owner nor the direct chat. */
export async function sendFeishuConnectorMessageToOwner(input: FeishuInput<'im.sendToOwner'>) {
  const t = await getConnectorTranslator();
  const { runtime } = getFeishuSupervisor();
  if (!runtime) {
    return { ...failure(t('binding.notConnected')), code: 'NOT_CONNECTED' };
  }
  const owner = await resolveBotOwner(runtime);
  if (!owner) return { ...failure(t('binding.ownerUnknown')), code: 'OWNER_UNRESOLVED' };
  const sent = await sendFeishuConnectorMessage({
    ...input,
    targetId: owner,
    receiveIdType: 'open_id',
  });
  if (sent.ok) return { ok: true, messageId: sent.messageId };
  return { ...failure(sent.error.replaceAll(owner, '[owner]')), code: 'SEND_FAILED' };
}

export const listFeishuConnectorChats = async (input: FeishuInput<'im.listChats'>) =>
  listChats(await requireClient(), input).then(
    (page) => ({ ok: true, ...page }),
    failureOf('listConnectorChats'),
  );

export async function listFeishuConnectorChatMembers(input: FeishuInput<'im.listChatMembers'>) {
  if (!input.chatId) return failure('missing chatId');
  return listChatMembers(await requireClient(), input.chatId, input).then(
    (page) => ({ ok: true, ...page }),
    failureOf('listConnectorChatMembers'),
  );
}
