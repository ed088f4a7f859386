// The desktop's Feishu/Lark bot, for apps. No reply contains the bot's secret or a token.
import { z } from 'zod';
import type { ActionDefinitions } from '../action.ts';

/** A field of another type counts as absent. */
const text = z.string().trim().optional().catch(undefined);
const number = z.coerce.number().optional().catch(undefined);
const texts = z.array(z.string()).optional().catch(undefined);
const record = z.record(z.string(), z.unknown());

const message = { text, card: z.unknown().optional(), idempotencyKey: text };
const page = { pageSize: number, pageToken: text };

const action = <Fields extends z.ZodRawShape>(description: string, fields: Fields) => ({
  description,
  payload: z.object(fields),
  reply: z.looseObject({ ok: z.boolean(), error: z.string().optional() }),
});

const probe = action(
  'Tries `okr.read`, `task.read`, `calendar.read`, `contact.user.read` (needs `openId`) and `bitable.read` (needs `appToken`).',
  {
    capabilities: texts,
    openId: text,
    subjectOpenId: text,
    ownerOpenId: text,
    open_id: text,
    appToken: text,
    app_token: text,
    bitableAppToken: text,
  },
);

export const feishuActions = {
  'connectors.feishu.status': {
    ...action(
      "`bound` and `runtimeState` of the user's Feishu/Lark bot. Failures of this connector resolve as `{ ok: false, error }`.",
      {},
    ),
    needsNoAnswer: true,
  },
  'connectors.feishu.auth.autoStart': action('Connects the bound bot.', {}),
  'connectors.feishu.auth.beginQrBinding': action(
    'Begins to bind a new bot: show `verificationUriComplete` as a QR code.',
    { domain: text },
  ),
  'connectors.feishu.auth.pollQrBinding': action(
    "Call it every `intervalSec` while `status` is 'pending'. The user must confirm the new bot.",
    { deviceCode: text, domain: text, pollDomain: text, intervalSec: number },
  ),
  'connectors.feishu.im.sendMessage': action('Sends markdown or a card to a chat or a user.', {
    targetId: text,
    receiveIdType: text,
    ...message,
  }),
  'connectors.feishu.im.sendToOwner': action("Sends to the bot's owner.", message),
  'connectors.feishu.im.listChats': action("The bot's `chats`, with `chatId` and `name`.", page),
  'connectors.feishu.im.listChatMembers': action('`members`, with `memberId` and `name`.', {
    chatId: text,
    ...page,
  }),
  'connectors.feishu.contact.searchUsers': action('`users`, with `openId` and `name`.', {
    query: text,
    email: text,
    mobile: text,
    limit: number,
  }),
  'connectors.feishu.contact.getUser': action('One `user`.', {
    openId: text,
    userId: text,
    email: text,
    mobile: text,
  }),
  'connectors.feishu.permissions.requirements': action('The scopes that the bot needs.', {}),
  'connectors.feishu.permissions.status': action('The scopes that it has been granted.', {}),
  'connectors.feishu.permissions.applyTenantScopes': action("Asks the tenant's admin.", {}),
  'connectors.feishu.permissions.requestUserOAuth': action('Not available: always fails.', {}),
  'connectors.feishu.diagnostics.run': action("Checks the bot's identity and chats.", {
    sampleChatId: text,
  }),
  'connectors.feishu.openapiRequest': action(
    'Reads OKRs, tasks, calendars, documents, contacts or Bitable from an `/open-apis/` path.',
    {
      method: text,
      path: text,
      query: record.optional().catch(undefined),
      body: record.optional().catch(undefined),
    },
  ),
  'connectors.feishu.capabilities.probe': probe,
  'connectors.feishu.capabilityProbe': probe,
  'connectors.feishu.teamConfigSave': {
    ...action("Stores the bot's team-agent config.", {}),
    payload: record.transform((config) => ({ config })),
  },
  'connectors.feishu.teamConfigLoad': action('Returns it as `config`.', {}),
  'connectors.feishu.events.subscribe': action(
    'Sends this page the inbound messages. With `suppress`, the agent no longer answers them.',
    { chatIds: z.array(z.string()).optional(), suppress: z.boolean().optional(), ttlMs: number },
  ),
  'connectors.feishu.events.unsubscribe': {
    ...action('Gives the chats back to the agent.', {}),
    needsNoAnswer: true,
  },
} satisfies ActionDefinitions;

type Prefix = 'connectors.feishu.';
type ShortName<A> = A extends `${Prefix}${infer Name}` ? Name : never;

export type FeishuInput<Name extends ShortName<keyof typeof feishuActions>> = z.output<
  (typeof feishuActions)[`${Prefix}${Name}`]['payload']
>;
