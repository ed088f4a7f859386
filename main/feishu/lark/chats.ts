// The bot's chats and their members. Every field comes under the platform's name and in camel case.
import type { LarkClient } from '@kivostrell/feishu-bridge';
import { segment } from './client.ts';

interface PageRequest {
  pageSize?: number | undefined;
  pageToken?: string | undefined;
}

export const clampCount = (value: number | undefined, otherwise: number, max: number) =>
  Math.min(Math.max(Math.floor(value || otherwise), 1), max);

export async function listChats(client: LarkClient, page: PageRequest) {
  const { items, paging } = await readPage(client, '/open-apis/im/v1/chats', page);
  const chats = items.map(
    ({ chat_id = '', name = '', description = '', owner_id = '', chat_mode = '' }) => ({
      chat_id,
      chatId: chat_id,
      name,
      description,
      owner_id,
      ownerId: owner_id,
      chat_mode,
      chatMode: chat_mode,
    }),
  );
  return { chats, ...paging };
}

export async function listChatMembers(client: LarkClient, chatId: string, page: PageRequest) {
  const url = `/open-apis/im/v1/chats/${segment(chatId)}/members`;
  const { items, paging } = await readPage(client, url, page, { member_id_type: 'open_id' });
  const members = items.map(({ member_id = '', name = '', member_id_type = 'open_id' }) => ({
    member_id,
    memberId: member_id,
    name,
    member_id_type,
    memberIdType: member_id_type,
  }));
  return { chat_id: chatId, chatId, members, ...paging };
}

async function readPage(client: LarkClient, url: string, page: PageRequest, params = {}) {
  const reply = await client.request<{
    items: Record<string, string | undefined>[];
    has_more: boolean;
    page_token: string;
  }>({
    method: 'GET',
    url,
    params: {
      ...params,
      page_size: clampCount(page.pageSize, 50, 100),
      page_token: page.pageToken || undefined,
    },
  });
  const hasMore = reply.has_more === true;
  const token = reply.page_token;
  return {
    items: reply.items ?? [],
    paging: {
      has_more: hasMore,
      hasMore,
      ...(token && { next_page_token: token, nextPageToken: token }),
    },
  };
}
