// What the tools need of the two bots.
import type { HistoryMessage } from '@kivostrell/kivoagent';
import { messageOf } from '../../contracts/message-of.ts';
import { createTranslator, defineTexts } from '../../contracts/texts/translator.ts';
import { readMainWindowLocale } from '../core/page-locale.ts';
import { getEngineHost } from '../engine-bridge/engine-bridge.ts';
import { getRunDir } from '../engine-bridge/engine-folders.ts';
import { createActiveFeishuClient } from '../feishu/current-bot.ts';
import { findFeishuSupervisor } from '../feishu/entry.ts';
import { listChats } from '../feishu/lark/chats.ts';
import { buildPostContent, createMessage } from '../feishu/lark/messages.ts';
import { resolveBotOwner } from '../feishu/supervisor.ts';
import { findWechatSupervisor } from '../wechat/entry.ts';
import type { MainChatImToolDeps } from './main-chat-tools.ts';

const texts = defineTexts({
  wechat: { en: 'WeChat', zh: '微信' },
  feishu: { en: 'Feishu/Lark', zh: '飞书/Lark' },
  named: { en: '{name} ({platform})', zh: '{name}（{platform}）' },
  writer: {
    en: 'whoever wrote “{message}” to you on {platform}',
    zh: '在{platform}上给你发过“{message}”的人',
  },
  unknown: {
    en: 'a chat on {platform} that you have not used lately',
    zh: '{platform}上近期未用过的会话',
  },
});

const MAX_CONVERSATIONS = 3;
const MAX_CONVERSATION_MESSAGES = 30;
const MAX_LINE_LENGTH = 300;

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
    // The user's own chat is known by their id.
    const receiveIdType = chatId.startsWith('ou_') ? 'open_id' : 'chat_id';
    const post = { receiveId: chatId, receiveIdType, type: 'post', content, threadId } as const;
    const sent = await createMessage(createActiveFeishuClient(), post).catch(failAs('sendMessage'));
    return { ok: true, chat_id: sent.chatId || chatId, message_id: sent.messageId };
  },
  async readConversations(platform, chatId = '') {
    const engine = await getEngineHost().findEngine();
    const appId = `desktop:${platform}`;
    const sessions = ((await engine?.listSessions(appId)) ?? [])
      // The bot's only chat on WeChat is its owner's.
      .filter(({ sessionId }) => platform === 'wechat' || sessionId.includes(chatId))
      .sort((one, other) => other.updated.localeCompare(one.updated))
      .slice(0, MAX_CONVERSATIONS);
    return Promise.all(
      sessions.map(async ({ sessionId, updated }) => {
        const history = (await engine?.getSessionHistory(appId, sessionId)) ?? [];
        return { updated, messages: history.slice(-MAX_CONVERSATION_MESSAGES).map(asLine) };
      }),
    );
  },
  findFolder: (platform) => getRunDir(`desktop:${platform}`),
  async findOwnChats(platform) {
    const [wechat, feishu] = [findWechatSupervisor(), findFeishuSupervisor()];
    if (platform === 'wechat') return wechat?.ownerId ? [wechat.ownerId] : [];
    // Otherwise each step of the agent would ask the platform again.
    const isKnown = feishu?.status.state === 'connected' && !feishu.status.ownerUnknown;
    const owner = isKnown && feishu.runtime && (await resolveBotOwner(feishu.runtime));
    return owner ? [owner, ...feishu.inbox.directChatsOf(owner)] : [];
  },
  async findChatName(platform, chatId) {
    const locale = await readMainWindowLocale();
    const t = createTranslator({ chat: texts }, () => locale);
    const label = t(`chat.${platform}`);
    const bot = platform === 'wechat' ? findWechatSupervisor() : findFeishuSupervisor()?.inbox;
    const last = bot?.recentMessages.findLast((message) => message.chatId === chatId);
    const name =
      (platform === 'feishu' && (await findGroupName(chatId).catch(() => undefined))) ||
      (last && 'senderName' in last && last.senderName);
    if (name) return t('chat.named', { name, platform: label });
    if (!last) return t('chat.unknown', { platform: label });
    const message = last.text.slice(0, 60);
    return t('chat.writer', { message, platform: label });
  },
  listFeishuChats: (page) => listChats(createActiveFeishuClient(), page).catch(failAs('listChats')),
};

/** A part without an end is matched to keep the search linear. */
const HIDDEN = /<!--.*?(-->|$)|<group_context.*?(<\/group_context>|$)/gs;

/** Without the markers and a group's earlier messages, but with the time that the engine notes. */
function asLine({ role, content }: HistoryMessage): string {
  const parts =
    typeof content === 'string' ? [{ text: content }] : (content as { text?: string }[]);
  const text = parts.map((part) => part.text ?? '').join('\n');
  const shown = text.replace(HIDDEN, (found, ...ends) => (ends[0] || ends[1] ? '' : found)).trim();
  return `${role === 'user' ? 'User' : 'Bot'}: ${shown.slice(0, MAX_LINE_LENGTH)}`;
}

async function findGroupName(chatId: string): Promise<string | undefined> {
  const { chats } = await listChats(createActiveFeishuClient(), { pageSize: 100 });
  return chats.find((chat) => chat.chatId === chatId)?.name;
}
