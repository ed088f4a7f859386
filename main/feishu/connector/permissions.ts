// The scopes that the connector needs, those that the tenant has granted, and asking for the rest.
import { extractLarkApiCode, extractLarkApiMessage } from '@kivostrell/feishu-bridge';
import { ownValue } from '../../../contracts/records.ts';
import { getActiveFeishuCredential } from '../current-bot.ts';
import { makeLarkClient } from '../lark/client.ts';
import { failure, failureOf } from './replies.ts';
import { type ConnectorTranslator, getConnectorTranslator } from './texts.ts';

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
    text: 'auth',
    scopes: ['application:application:readonly'],
    events: [],
    required: true,
  },
  {
    id: 'im-message',
    text: 'message',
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
    required: true,
  },
  {
    id: 'im-chat',
    text: 'chat',
    scopes: [
      'im:chat:read',
      'im:chat:readonly',
      'im:chat.group_info:readonly',
      'im:chat.members:read',
      'im:chat.members:bot_access',
    ],
    events: [],
    required: false,
  },
  {
    id: 'contact',
    text: 'contact',
    scopes: [
      'contact:user:search',
      'contact:user.base:readonly',
      'contact:user.basic_profile:readonly',
      'contact:contact.base:readonly',
    ],
    events: [],
    required: false,
  },
  {
    id: 'team-context',
    text: 'team',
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
    required: false,
  },
] as const;

/** By the code with which the platform refuses an application. */
const APPLY_OUTCOMES = {
  212001: { ok: false, status: 'manual_required' },
  212002: { ok: true, status: 'already_authorized' },
  212003: { ok: false, status: 'over_limit' },
  212004: { ok: true, status: 'duplicate' },
} as const;

const GRANT_STATES: Record<number, string> = { 1: 'authorized', 2: 'unauthorized' };
const SCOPES_URL = '/open-apis/application/v6/scopes';

const notBound = (t: ConnectorTranslator) => ({
  ...failure(t('binding.noCredential')),
  status: 'not_bound',
});

export async function getFeishuConnectorPermissionRequirements() {
  const t = await getConnectorTranslator();
  const requirements = REQUIREMENTS.map(({ id, text, scopes, events, required }) => ({
    id,
    title: t(`scopes.${text}`),
    scopes,
    events,
    note: t(`scopes.${text}Note`),
    required,
  }));
  return { ok: true, enablePath: t('scopes.enablePath'), requirements };
}

export async function getFeishuConnectorPermissionStatus() {
  const t = await getConnectorTranslator();
  const credential = getActiveFeishuCredential();
  if (!credential) return notBound(t);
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
  const t = await getConnectorTranslator();
  const credential = getActiveFeishuCredential();
  if (!credential) return notBound(t);
  const bot = { appId: credential.appId, activeCredentialSource: credential.source };
  try {
    await makeLarkClient(credential).request({ method: 'POST', url: `${SCOPES_URL}/apply` });
    return { ok: true, status: 'submitted', message: t('approval.submitted'), ...bot };
  } catch (error) {
    const code = extractLarkApiCode(error);
    const rawMessage = extractLarkApiMessage(error);
    const known = ownValue(APPLY_OUTCOMES, `${code}`);
    const outcome = known
      ? { ...known, message: t(`approval.${known.status}`) }
      : { ok: false, status: 'failed', message: rawMessage ?? t('approval.failed') };
    return { ...outcome, ...(!outcome.ok && { error: outcome.message }), code, rawMessage, ...bot };
  }
}
