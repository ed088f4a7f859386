import { expect, test } from 'vitest';
import { createMainChatImToolRouter } from './main-chat-tools.ts';

const recentMessages = Array.from({ length: 60 }, (_, id) => ({
  id,
  accountId: 'bot',
  chatId: id % 2 ? 'odd' : 'even',
}));
const echo = async (request: object) => request;
const contextOf = (source: string) => ({ appId: 'chat', op: 'chat', runContext: { source } });

const routerWith = (...connected: string[]) =>
  createMainChatImToolRouter({
    findBot: (name) => ({
      isConnected: connected.includes(name),
      accountId: 'bot',
      recentMessages,
    }),
    sendWechatMessage: echo,
    sendFeishuMessage: echo,
    listFeishuChats: echo,
    readConversations: async () => [],
    findFolder: (name) => `/bots/${name}`,
    findOwnChats: async (name) => (name === 'wechat' ? ['me'] : []),
    findChatName: async () => 'Team',
  });

async function invoke(connected: string[], name: string, args: unknown, source = 'main-chat') {
  const call = { ...contextOf(source), toolCallId: '1', name, args };
  const { content, isError } = await routerWith(...connected).invokeTool(call);
  return isError ? content : JSON.parse(content);
}

test('only the main chat is offered tools, and only for connected bots', async () => {
  const offered = async (source: string, ...connected: string[]) =>
    (await routerWith(...connected).listTools(contextOf(source))).map(
      ({ name, inputSchema }) =>
        `${name} ${/"enum":(.*?])/.exec(JSON.stringify(inputSchema))?.[1]}`,
    );
  expect(await offered('feishu', 'wechat', 'feishu')).toEqual([]);
  expect(await offered('main-chat')).toEqual([]);
  expect(await offered('main-chat', 'wechat')).toEqual([
    'im_read_recent_messages ["wechat"]',
    'im_send_message ["wechat"]',
  ]);
  expect(await offered('main-chat', 'feishu', 'wechat')).toContain('im_list_chats ["feishu"]');
});

test('the agent knows the user’s own chat, where a message needs no approval', async () => {
  const router = routerWith('wechat', 'feishu');
  const tools = await router.listTools(contextOf('main-chat'));
  expect(tools.at(-1)?.description).toMatch(/用户本人时，chat_id 为：微信 me。$/);
  const isToUser = async (chat_id: string) => {
    const args = { platform: 'wechat', chat_id, text: 'Call the bank' };
    const call = { ...contextOf('main-chat'), toolCallId: '1', name: 'im_send_message', args };
    return (await router.describeMessage?.(call))?.isToUser;
  };
  expect([await isToUser('me'), await isToUser('team')]).toEqual([true, false]);
});

test('a call is checked before anything is sent', async () => {
  const both = ['wechat', 'feishu'];
  const message = { chat_id: 'c', text: ' hi ' };
  const cases: [Parameters<typeof invoke>, unknown][] = [
    [[both, 'im_send_message', message, 'wechat'], '当前运行上下文不允许使用主 chat IM 工具'],
    [[[], 'im_send_message', message], '当前没有已连接的 IM 渠道'],
    [[both, 'im_send_message', null], '缺少必需参数: platform'],
    [[both, 'im_list_chats', { platform: 'wechat' }], '当前请求不允许使用 微信 渠道'],
    [[['feishu'], 'im_send_message', { text: 'hi' }], '缺少必需参数: chat_id'],
    [
      [['wechat'], 'im_send_message', { ...message, context_token: 't' }],
      { chatId: 'c', text: 'hi', contextToken: 't' },
    ],
    [[both, 'im_list_chats', { page_size: 500 }], { pageSize: 100 }],
  ];
  for (const [call, result] of cases) expect(await invoke(...call)).toEqual(result);
});

test('recent messages come newest first, by chat and within the limit', async () => {
  const read = (args: object) => invoke(['wechat'], 'im_read_recent_messages', args);
  expect(await read({ chat_id: 'even', limit: 2.9 })).toMatchObject({
    status: 'ok',
    cacheSize: 60,
    messages: [{ id: 58 }, { id: 56 }],
  });
  const results = await Promise.all([{}, { limit: 0 }, { limit: '80' }].map(read));
  expect(results.map(({ messages }) => messages.length)).toEqual([20, 1, 50]);
  expect(await read({ chat_id: 'none' })).toMatchObject({ status: 'empty' });
});
