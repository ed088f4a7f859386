// The scopes that the connector needs, those that the tenant has granted, and asking for the rest.
import { extractLarkApiCode, extractLarkApiMessage } from '@kivostrell/feishu-bridge';
import { getActiveFeishuCredential } from '../current-bot.ts';
import { makeLarkClient } from '../lark/client.ts';
import { failure, failureOf, NO_CREDENTIAL_TEXT } from './replies.ts';

interface RawScope {
  scope_name?: string;
  name?: string;
  grant_status?: number;
  status?: number;
  scope_type?: string;
}

const REQUIREMENTS = [
  {
    id: 'auth',
    title: '连接器绑定和授权诊断',
    scopes: ['application:application:readonly'],
    events: [],
    note: '用于查看应用权限授权状态和提交管理员授权申请；不会向应用暴露 app_secret、token 或 refresh token。',
    required: true,
  },
  {
    id: 'im-message',
    title: '发送飞书消息',
    scopes: [
      'im:message',
      'im:message:send_as_bot',
      'im:message.p2p_msg:readonly',
      'im:message.group_at_msg:readonly',
      'im:message.group_msg',
      'im:message:readonly',
      'im:resource',
      'cardkit:card:read',
      'cardkit:card:write',
    ],
    events: ['im.message.receive_v1'],
    note: '用于通过通用 connector 向 open_id、user_id 或 chat_id 发送文本/卡片，并接收通用 IM 事件。',
    required: true,
  },
  {
    id: 'im-chat',
    title: '读取群聊和群成员',
    scopes: [
      'im:chat:read',
      'im:chat:readonly',
      'im:chat.group_info:readonly',
      'im:chat.members:read',
      'im:chat.members:bot_access',
    ],
    events: [],
    note: '用于列出机器人可见群聊、读取群成员和诊断机器人是否在目标群里。',
    required: false,
  },
  {
    id: 'contact',
    title: '解析通讯录成员',
    scopes: [
      'contact:user:search',
      'contact:user.base:readonly',
      'contact:user.basic_profile:readonly',
      'contact:contact.base:readonly',
    ],
    events: [],
    note: '用于按姓名、邮箱或手机号解析 open_id/user_id，再交给 im.sendMessage 发送消息。',
    required: false,
  },
  {
    id: 'team-context',
    title: '读取团队上下文',
    scopes: [
      'okr:okr.content:readonly',
      'task:task:read',
      'task:task:write',
      'calendar:calendar:readonly',
      'calendar:calendar.event:readonly',
      'calendar:calendar.free_busy:read',
      'docx:document:readonly',
      'wiki:wiki:readonly',
      'drive:drive.metadata:readonly',
    ],
    events: ['task.task.updated_v1'],
    note: '用于第三方应用读取通用团队上下文。Desktop 不保存第三方应用的业务策略或 persona。',
    required: false,
  },
];

/** By the code with which the platform refuses an application. */
const APPLY_OUTCOMES: Record<number, { ok: boolean; status: string; message: string }> = {
  212001: {
    ok: false,
    status: 'manual_required',
    message:
      '剩余未授权权限包含高敏权限，无法通过一键申请完成；需要管理员在飞书开放平台手动审核/开通。',
  },
  212002: {
    ok: true,
    status: 'already_authorized',
    message:
      '当前应用版本没有待申请的 API 权限；如果仍无法读取数据，请检查通讯录范围、应用可用范围或用户 OAuth。',
  },
  212003: {
    ok: false,
    status: 'over_limit',
    message:
      '这个应用版本的授权申请次数已超过飞书限制，请管理员直接在后台处理，或发布新版本后再申请。',
  },
  212004: {
    ok: true,
    status: 'duplicate',
    message: '已经向管理员提交过授权申请，正在等待管理员处理。',
  },
};

const GRANT_STATES: Record<number, string> = { 1: 'authorized', 2: 'unauthorized' };
const NOT_BOUND = { ...failure(NO_CREDENTIAL_TEXT), status: 'not_bound' };
const SCOPES_URL = '/open-apis/application/v6/scopes';

export const getFeishuConnectorPermissionRequirements = () => ({
  ok: true,
  enablePath:
    '管理员批准 API 权限后，仍需在飞书开放平台检查应用可用范围、通讯录权限范围、机器人所在群和个人 OAuth。',
  requirements: REQUIREMENTS,
});

export async function getFeishuConnectorPermissionStatus() {
  const credential = getActiveFeishuCredential();
  if (!credential) return NOT_BOUND;
  const bot = { appId: credential.appId, activeCredentialSource: credential.source };
  try {
    const reply = await makeLarkClient(credential).request<{ scopes: RawScope[] }>({
      method: 'GET',
      url: SCOPES_URL,
    });
    const scopes = extractTenantScopes(reply.scopes ?? []);
    const count = (state: string) => scopes.filter(({ statusText }) => statusText === state).length;
    return {
      ok: true,
      status: 'loaded',
      ...bot,
      scopes,
      authorizedCount: count('authorized'),
      unauthorizedCount: count('unauthorized'),
      unknownCount: count('unknown'),
    };
  } catch (error) {
    return { ...failureOf('listScopes')(error), status: 'failed', ...bot };
  }
}

function extractTenantScopes(scopes: RawScope[]) {
  return scopes
    .filter((scope) => scope.scope_type !== 'user')
    .map((scope) => ({
      name: scope.scope_name ?? scope.name ?? '',
      statusText: GRANT_STATES[scope.grant_status ?? scope.status ?? 0] ?? 'unknown',
    }));
}

export async function applyFeishuConnectorPermissionApproval() {
  const credential = getActiveFeishuCredential();
  if (!credential) return NOT_BOUND;
  const bot = { appId: credential.appId, activeCredentialSource: credential.source };
  try {
    await makeLarkClient(credential).request({ method: 'POST', url: `${SCOPES_URL}/apply` });
    const message = '已向租户管理员提交应用权限授权申请。管理员批准后，请刷新诊断。';
    return { ok: true, status: 'submitted', message, ...bot };
  } catch (error) {
    const code = extractLarkApiCode(error);
    const rawMessage = extractLarkApiMessage(error);
    const outcome = APPLY_OUTCOMES[code ?? 0] ?? {
      ok: false,
      status: 'failed',
      message: rawMessage ?? '申请管理员授权失败。',
    };
    return { ...outcome, ...(!outcome.ok && { error: outcome.message }), code, rawMessage, ...bot };
  }
}
