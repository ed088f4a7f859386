// What the tools need of the two bots.
import { messageOf } from '../../contracts/message-of.ts';
import { createActiveFeishuClient } from '../feishu/current-bot.ts';
import { findFeishuSupervisor } from '../feishu/entry.ts';
import { listChats } from '../feishu/lark/chats.ts';
import { buildPostContent, createMessage } from '../feishu/lark/messages.ts';
import { findWechatSupervisor } from '../wechat/entry.ts';
import type { MainChatImToolDeps } from './main-chat-tools.ts';

const failAs = (operation: string) => (error: unknown) => {
  throw new Error(`${operation}: ${messageOf(error)}`);
};

export const bots: MainChatImToolDeps = {
  findBot(platform) {
    const [wechat, feishu] = [findWechatSupervisor(), findFeishuSupervisor()];
    const isConnected = { wechat, feishu }[platform]?.status.state === 'connected';
    const [accountId, recentMessages = []] =
      platform === 'wechat'
        ? [wechat?.accountId, wechat?.recentMessages]
        : [feishu?.runtime?.accountId, feishu?.inbox.recentMessages];
    return { isConnected, accountId, recentMessages };
  },
  async sendWechatMessage({ chatId, text, contextToken }) {
    const wechat = findWechatSupervisor();
    if (!wechat) throw new Error('微信未连接，请先在设置里扫码并启动微信机器人。');
    await wechat.sendText(chatId, text, contextToken);
    return { ok: true, chat_id: chatId };
  },
  async sendFeishuMessage({ chatId, text, threadId }) {
    const content = buildPostContent(text);
    const post = { receiveId: chatId, type: 'post', content, threadId } as const;
    const sent = await createMessage(createActiveFeishuClient(), post).catch(failAs('sendMessage'));
    return { ok: true, chat_id: sent.chatId || chatId, message_id: sent.messageId };
  },
  listFeishuChats: (page) => listChats(createActiveFeishuClient(), page).catch(failAs('listChats')),
};
