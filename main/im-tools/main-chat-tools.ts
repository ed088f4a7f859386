// The tools with which the main chat's agent reads and writes the bots' chats.
import type {
  LLMToolDefinition,
  ToolResult,
  ToolRouter,
  ToolRouterContext,
} from '@kivostrell/kivoagent';
import { messageOf } from '../../contracts/message-of.ts';
import { isOneOf, isRecord } from '../../contracts/records.ts';

const PLATFORMS = ['wechat', 'feishu'] as const;
export type MainChatImPlatform = (typeof PLATFORMS)[number];

interface ImBot {
  isConnected: boolean;
  accountId: string | undefined;
  /** Oldest first. */
  recentMessages: readonly { accountId: string; chatId: string }[];
}

type Optional = string | undefined;

export interface MainChatImToolDeps {
  findBot(platform: MainChatImPlatform): ImBot | undefined;
  sendWechatMessage(to: { chatId: string; text: string; contextToken: Optional }): Promise<unknown>;
  sendFeishuMessage(to: { chatId: string; text: string; threadId: Optional }): Promise<unknown>;
  listFeishuChats(page: { pageSize: number; pageToken: Optional }): Promise<unknown>;
  /** With the agent's answers, and from before a restart too. */
  readConversations(platform: MainChatImPlatform, chatId: Optional): Promise<unknown>;
  /** Where the agent keeps what it makes in the bot's chats. */
  findFolder(platform: MainChatImPlatform): string;
  /** Where a message reaches the user alone. The first is known even if they have not written lately. */
  findOwnChats(platform: MainChatImPlatform): Promise<string[]>;
  /** As the user knows it: a group's name, or who writes there. */
  findChatName(platform: MainChatImPlatform, chatId: string): Promise<string>;
}

type Arguments = Record<string, unknown>;

interface ImTool {
  name: string;
  platforms: readonly MainChatImPlatform[];
  description: string;
  /** Type and description by name. */
  properties: Record<string, ['string' | 'number', string]>;
  required?: string[];
  run(platform: MainChatImPlatform, args: Arguments, deps: MainChatImToolDeps): unknown;
}

const LABELS = { wechat: '微信', feishu: '飞书/Lark' };

const TOOLS: ImTool[] = [
  {
    name: 'im_read_recent_messages',
    platforms: PLATFORMS,
    description:
      '查看指定 IM 渠道最近收到的消息。用于用户要求查看消息，或发送前从最近对话中确认 chat_id。只返回 KivoStrell 本机近期缓存，不拉取任意历史。',
    properties: {
      chat_id: ['string', '可选，指定会话/群聊 ID。'],
      limit: ['number', '最多返回条数，默认 20，最大 50。'],
    },
    async run(platform, args, deps) {
      const chatId = optionalText(args.chat_id);
      const limit = readCount(args.limit, 20, 50);
      return {
        ...buildMainChatImRecentMessagesResult(platform, deps.findBot(platform), { chatId, limit }),
        conversations: await deps.readConversations(platform, chatId),
      };
    },
  },
  {
    name: 'im_list_chats',
    platforms: ['feishu'],
    description:
      '列出指定 IM 渠道可发现的会话/群聊。发送消息但用户只给联系人或群名时，先用它找到 chat_id；无法唯一确认时向用户询问。',
    properties: {
      page_size: ['number', '每页数量，默认 50，最大 100。'],
      page_token: ['string', '分页 token。'],
    },
    run: (_platform, args, deps) =>
      deps.listFeishuChats({
        pageSize: readCount(args.page_size, 50, 100),
        pageToken: optionalText(args.page_token),
      }),
  },
  {
    name: 'im_send_message',
    platforms: PLATFORMS,
    description:
      '向指定 IM 渠道发送文本消息。必须有 chat_id；如果用户只给联系人或群名，先调用 im_read_recent_messages 或 im_list_chats 确认。context_token 仅微信使用，thread_id 仅飞书/Lark 使用。',
    properties: {
      chat_id: ['string', '目标会话/群聊 ID。'],
      text: ['string', '要发送的文本内容。'],
      context_token: ['string', '可选，微信最近消息里的 context_token，用于按原上下文回复。'],
      thread_id: ['string', '可选，飞书/Lark 话题/线程 ID。'],
    },
    required: ['chat_id', 'text'],
    run(platform, args, deps) {
      const message = { chatId: requiredText(args, 'chat_id'), text: requiredText(args, 'text') };
      return platform === 'wechat'
        ? deps.sendWechatMessage({ ...message, contextToken: optionalText(args.context_token) })
        : deps.sendFeishuMessage({ ...message, threadId: optionalText(args.thread_id) });
    },
  },
];

const isMainChat = ({ runContext }: ToolRouterContext) =>
  isRecord(runContext) && runContext.source === 'main-chat';

export function createMainChatImToolRouter(deps: MainChatImToolDeps): ToolRouter {
  const connected = (platforms: readonly MainChatImPlatform[]) =>
    platforms.filter((platform) => deps.findBot(platform)?.isConnected);
  return {
    async listTools(context) {
      const offered = (isMainChat(context) ? TOOLS : []).flatMap((tool) => {
        const platforms = connected(tool.platforms);
        return platforms.length > 0 ? [define(tool, platforms, deps)] : [];
      });
      return Promise.all(offered);
    },
    invokeTool: (context) =>
      toToolResult(() => {
        if (!isMainChat(context)) throw new Error('当前运行上下文不允许使用主 chat IM 工具');
        if (connected(PLATFORMS).length === 0) throw new Error('当前没有已连接的 IM 渠道');
        const tool = TOOLS.find(({ name }) => name === context.name);
        if (!tool) throw new Error(`unknown main chat IM tool: ${context.name}`);
        const args = isRecord(context.args) ? context.args : {};
        return tool.run(choosePlatform(args, connected(tool.platforms)), args, deps);
      }),
    async describeMessage({ name, args, ...context }) {
      const { chat_id, text, platform } = isRecord(args) ? args : {};
      const [chatId, message] = [optionalText(chat_id), optionalText(text)];
      // The call itself says what is wrong with it.
      if (name !== 'im_send_message' || !isMainChat(context) || !chatId || !message)
        return undefined;
      const target = optionalText(platform) ?? connected(PLATFORMS)[0];
      if (!isOneOf(PLATFORMS, target)) return undefined;
      const isToUser = (await deps.findOwnChats(target)).includes(chatId);
      const receiverName = isToUser ? '' : await deps.findChatName(target, chatId);
      return { receiver: `${target} ${chatId}`, receiverName, text: message, isToUser };
    },
  };
}

export const toToolResult = (run: () => unknown): Promise<ToolResult> =>
  Promise.try(run).then(
    (result) => ({ content: JSON.stringify(result, null, 2) }),
    (error) => ({ content: messageOf(error), isError: true }),
  );

async function define(
  tool: ImTool,
  platforms: MainChatImPlatform[],
  { findFolder, findOwnChats }: MainChatImToolDeps,
): Promise<LLMToolDefinition> {
  const labels = platforms.map((platform) => LABELS[platform]).join('、');
  const description = `目标渠道。当前请求允许：${labels}。`;
  const properties: Arguments = { platform: { type: 'string', enum: platforms, description } };
  for (const [name, [type, text]] of Object.entries(tool.properties)) {
    properties[name] = { type, description: text };
  }
  const folders = platforms.map((platform) => `${LABELS[platform]} ${findFolder(platform)}`);
  const found = await Promise.all(
    platforms.map(async (platform) => {
      const [chat] = await findOwnChats(platform);
      return chat ? [`${LABELS[platform]} ${chat}`] : [];
    }),
  );
  const chats = found.flat().join('、');
  const hints: Record<string, string> = {
    im_read_recent_messages: `conversations 是机器人与用户的对话，含机器人的回复，重启后仍在。机器人在会话中生成的文件位于：${folders.join('、')}。`,
    im_send_message: chats && `发给用户本人时，chat_id 为：${chats}。`,
  };
  return {
    name: tool.name,
    description: `${tool.description}支持：${labels}。${hints[tool.name] ?? ''}`,
    inputSchema: { type: 'object', properties, required: ['platform', ...(tool.required ?? [])] },
  };
}

function choosePlatform(args: Arguments, allowed: MainChatImPlatform[]): MainChatImPlatform {
  const platform = optionalText(args.platform) ?? (allowed.length === 1 ? allowed[0] : undefined);
  if (!isOneOf(PLATFORMS, platform)) throw new Error('缺少必需参数: platform');
  if (!allowed.includes(platform)) throw new Error(`当前请求不允许使用 ${LABELS[platform]} 渠道`);
  return platform;
}

const optionalText = (value: unknown) => (typeof value === 'string' && value.trim()) || undefined;

export function requiredText(args: Arguments, key: string): string {
  const text = optionalText(args[key]);
  if (!text) throw new Error(`缺少必需参数: ${key}`);
  return text;
}

function readCount(value: unknown, otherwise: number, max: number): number {
  const count = Math.floor(Number(value));
  return Number.isFinite(count) ? Math.min(Math.max(count, 1), max) : otherwise;
}

function buildMainChatImRecentMessagesResult(
  platform: MainChatImPlatform,
  bot: ImBot | undefined,
  { chatId, limit }: { chatId: Optional; limit: number },
) {
  const { accountId = null, isConnected = false, recentMessages = [] } = bot?.accountId ? bot : {};
  const messages = recentMessages
    .filter((one) => one.accountId === accountId && (!chatId || one.chatId === chatId))
    .slice(-limit)
    .reverse();
  const status = accountId ? (messages.length > 0 ? 'ok' : 'empty') : 'not_connected';
  const cacheSize = recentMessages.length;
  return { platform, status, connected: isConnected, accountId, cacheSize, chatId, messages };
}
