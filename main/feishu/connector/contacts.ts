// Finding users among the contacts that the tenant lets the bot see.
import type { LarkClient } from '@kivostrell/feishu-bridge';
import type { FeishuInput } from '../../../contracts/app-bridge/actions/feishu.ts';
import { getActiveFeishuCredential } from '../current-bot.ts';
import { clampCount } from '../lark/chats.ts';
import { makeLarkClient, segment } from '../lark/client.ts';
import { failure, failureOf } from './replies.ts';

type RawUser = Record<string, string | undefined>;
type User = ReturnType<typeof normalizeFeishuUser>;

const MAX_PAGE_SIZE = 50;
const NOT_BOUND = { ...failure('not_bound'), action: 'bind' };
const QUERY_WARNING =
  'query search is a best-effort filter over the app-visible contact list; official Feishu /open-apis/search/v1/user requires user_access_token and is not wired until requestUserOAuth is implemented.';

export async function searchFeishuConnectorUsers(input: FeishuInput<'contact.searchUsers'>) {
  const credential = getActiveFeishuCredential();
  if (!credential) return NOT_BOUND;
  const client = makeLarkClient(credential);
  const limit = clampCount(input.limit, 20, MAX_PAGE_SIZE);
  const success = { ok: true, activeCredentialSource: credential.source };
  try {
    const exact = await findByEmailOrMobile(client, input);
    if (exact.length > 0 || !input.query) {
      const found = { users: exact.slice(0, limit), hasMore: exact.length > limit };
      return {
        ...success,
        ...found,
        source: 'contact.batch_get_id',
        queryMode: 'exact_identifier',
      };
    }
    return {
      ...success,
      ...(await filterContactList(client, input.query, limit)),
      source: 'contact.user.list',
      queryMode: 'visible_contact_list_best_effort',
      warning: QUERY_WARNING,
    };
  } catch (error) {
    return failureOf('searchUsersBestEffort')(error);
  }
}

export async function getFeishuConnectorUser(input: FeishuInput<'contact.getUser'>) {
  const credential = getActiveFeishuCredential();
  if (!credential) return NOT_BOUND;
  const client = makeLarkClient(credential);
  try {
    const id =
      input.openId || input.userId || (await findByEmailOrMobile(client, input))[0]?.openId;
    if (!id) return failure('user not found');
    const { user } = await client.request<{ user: RawUser }>({
      method: 'GET',
      url: `/open-apis/contact/v3/users/${segment(id)}`,
      params: { user_id_type: !input.openId && input.userId ? 'user_id' : 'open_id' },
    });
    if (!user) return failure('user not found');
    return { ok: true, user: normalizeFeishuUser(user), activeCredentialSource: credential.source };
  } catch (error) {
    return failureOf('getUser')(error);
  }
}

async function findByEmailOrMobile(
  client: LarkClient,
  { email, mobile }: { email?: string | undefined; mobile?: string | undefined },
): Promise<User[]> {
  if (!email && !mobile) return [];
  const { user_list: entries = [] } = await client.request<{ user_list: RawUser[] }>({
    method: 'POST',
    url: '/open-apis/contact/v3/users/batch_get_id',
    params: { user_id_type: 'open_id' },
    data: {
      ...(email && { emails: [email] }),
      ...(mobile && { mobiles: [mobile] }),
      include_resigned: false,
    },
  });
  // The open id comes as `user_id`, and an unknown address comes back without one.
  return entries
    .map((entry) => normalizeFeishuUser({ open_id: entry.user_id, ...entry }))
    .filter(({ openId }) => openId);
}

async function filterContactList(client: LarkClient, query: string, limit: number) {
  const users: User[] = [];
  let pageToken: string | undefined;
  do {
    const page = await client.request<{ items: RawUser[]; page_token: string }>({
      method: 'GET',
      url: '/open-apis/contact/v3/users',
      // With a small limit throughout, a large tenant would take thousands of requests.
      params: { page_size: pageToken ? MAX_PAGE_SIZE : limit, page_token: pageToken },
    });
    const contacts = (page.items ?? []).map(normalizeFeishuUser);
    users.push(...contacts.filter((user) => matchesUserQuery(user, query)));
    pageToken = page.page_token;
  } while (pageToken && users.length < limit);
  return { users: users.slice(0, limit), hasMore: !!pageToken || users.length > limit };
}

const matchesUserQuery = ({ name, enName, email, mobile }: User, query: string) =>
  [name, enName, email, mobile].some((text) => text.toLowerCase().includes(query.toLowerCase()));

const normalizeFeishuUser = (user: RawUser) => ({
  openId: user.open_id ?? '',
  userId: user.user_id ?? '',
  name: user.name ?? '',
  enName: user.en_name ?? '',
  email: user.email ?? '',
  mobile: user.mobile ?? '',
});
