// What the connector tells the apps, which show it to the user.
import { createTranslator, defineTexts } from '../../../contracts/texts/translator.ts';
import { readMainWindowLocale } from '../../core/page-locale.ts';

const binding = defineTexts({
  noCredential: {
    en: 'There is no Feishu/Lark app_id and app_secret. Connect or start the bot in the desktop first.',
    zh: '没有可用的飞书 app_id/app_secret；请先完成 Desktop 飞书连接器绑定或启动。',
  },
  notConnected: {
    en: 'Feishu/Lark is not connected. Connect the bot first.',
    zh: '飞书未连接，请先完成飞书/Lark 绑定。',
  },
  ownerUnknown: {
    en: "The app's owner could not be confirmed, so nothing was sent.",
    zh: '无法确认应用所有者，已阻止发送。',
  },
  probedWithSaved: {
    en: 'The bot is not running, so the saved app_id and app_secret were used for this check.',
    zh: '当前飞书桥接未运行，诊断使用 Desktop 已持久化的 app_id/app_secret 做一次性探测。',
  },
  otherAppRuns: {
    en: 'The running app_id differs from the saved one; the running one is used.',
    zh: '运行中的 app_id 和持久化 app_id 不一致；当前会优先使用运行中的 app_id。',
  },
});

const capability = defineTexts({
  'okr.read': { en: 'Read OKRs', zh: '读取 OKR' },
  'task.read': { en: 'Read tasks', zh: '读取任务' },
  'contact.user.read': { en: 'Read members of the contacts', zh: '读取通讯录成员' },
  'calendar.read': { en: 'Read calendars', zh: '读取日历' },
  'bitable.read': { en: 'Read Base tables', zh: '读取多维表格' },
});

const proxy = defineTexts({
  method: {
    en: 'openapiRequest only allows {allowed} (to read and query), not {method}.',
    zh: 'openapiRequest 仅允许 {allowed}（只读/查询）；不支持 {method}。',
  },
  noPath: {
    en: 'openapiRequest needs an /open-apis path.',
    zh: 'openapiRequest 需要一个 /open-apis 路径。',
  },
  badPath: {
    en: 'path must not contain ".." or a query string; pass the parameters as query.',
    zh: 'path 不能包含 ".." 或查询串；请用 query 传查询参数。',
  },
  outOfRange: {
    en: 'path is outside the team data that apps may read: {path}',
    zh: 'path 不在允许的团队数据范围内：{path}',
  },
  postWrites: {
    en: 'openapiRequest allows POST only for queries, not for {path}.',
    zh: 'openapiRequest 的 POST 仅用于查询接口；不支持 {path}。',
  },
});

const scopes = defineTexts({
  auth: { en: "The connector's binding and permissions", zh: '连接器绑定和授权诊断' },
  authNote: {
    en: 'Shows which permissions are granted and asks the administrator for more. Apps never see the app_secret, token or refresh token.',
    zh: '用于查看应用权限授权状态和提交管理员授权申请；不会向应用暴露 app_secret、token 或 refresh token。',
  },
  message: { en: 'Send Feishu/Lark messages', zh: '发送飞书消息' },
  messageNote: {
    en: 'Sends texts and cards to an open_id, user_id or chat_id, and receives message events.',
    zh: '用于通过通用 connector 向 open_id、user_id 或 chat_id 发送文本/卡片，并接收通用 IM 事件。',
  },
  chat: { en: 'Read group chats and their members', zh: '读取群聊和群成员' },
  chatNote: {
    en: 'Lists the group chats that the bot can see and their members, and checks whether the bot is in a group.',
    zh: '用于列出机器人可见群聊、读取群成员和诊断机器人是否在目标群里。',
  },
  contact: { en: 'Find members of the contacts', zh: '解析通讯录成员' },
  contactNote: {
    en: 'Finds the open_id or user_id for a name, email address or phone number, for im.sendMessage.',
    zh: '用于按姓名、邮箱或手机号解析 open_id/user_id，再交给 im.sendMessage 发送消息。',
  },
  team: { en: "Read the team's context", zh: '读取团队上下文' },
  teamNote: {
    en: "Lets apps read the team's context. The desktop keeps no app's business rules or persona.",
    zh: '用于第三方应用读取通用团队上下文。Desktop 不保存第三方应用的业务策略或 persona。',
  },
  enablePath: {
    en: "Once the administrator has approved the API permissions, also check the app's availability, its range of contacts, the bot's groups and personal OAuth on the Feishu/Lark open platform.",
    zh: '管理员批准 API 权限后，仍需在飞书开放平台检查应用可用范围、通讯录权限范围、机器人所在群和个人 OAuth。',
  },
});

const approval = defineTexts({
  manual_required: {
    en: 'The missing permissions are sensitive and cannot be requested here. An administrator has to grant them on the Feishu/Lark open platform.',
    zh: '剩余未授权权限包含高敏权限，无法通过一键申请完成；需要管理员在飞书开放平台手动审核/开通。',
  },
  already_authorized: {
    en: "This version of the app has no API permission left to request. If data still cannot be read, check the range of contacts, the app's availability or the user's OAuth.",
    zh: '当前应用版本没有待申请的 API 权限；如果仍无法读取数据，请检查通讯录范围、应用可用范围或用户 OAuth。',
  },
  over_limit: {
    en: 'This version of the app has reached the limit of requests. Ask the administrator to grant the permissions directly, or publish a new version first.',
    zh: '这个应用版本的授权申请次数已超过飞书限制，请管理员直接在后台处理，或发布新版本后再申请。',
  },
  duplicate: {
    en: 'The administrator has already been asked, and has not answered yet.',
    zh: '已经向管理员提交过授权申请，正在等待管理员处理。',
  },
  submitted: {
    en: 'The administrator was asked for the permissions. Refresh the diagnostics once they are approved.',
    zh: '已向租户管理员提交应用权限授权申请。管理员批准后，请刷新诊断。',
  },
  failed: { en: 'The administrator could not be asked.', zh: '申请管理员授权失败。' },
});

const texts = { binding, capability, proxy, scopes, approval };

/** Never rejects. */
export async function getConnectorTranslator() {
  const locale = await readMainWindowLocale();
  return createTranslator(texts, () => locale);
}
export type ConnectorTranslator = Awaited<ReturnType<typeof getConnectorTranslator>>;
