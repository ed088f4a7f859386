// Cheap reads through the proxy that tell an app which team data is open to it.
import type { FeishuInput } from '../../../contracts/app-bridge/actions/feishu.ts';
import { isRecord } from '../../../contracts/records.ts';
import { feishuConnectorOpenapiRequest } from './openapi-proxy.ts';
import { failure } from './replies.ts';
import { type ConnectorTranslator, getConnectorTranslator } from './texts.ts';

type ProbeInput = FeishuInput<'capabilities.probe'>;

interface Capability {
  id: `${'okr' | 'task' | 'contact.user' | 'calendar' | 'bitable'}.read`;
  path: string;
  query?: Record<string, unknown>;
  requiredScopes: string[];
  /** The input fields of which the first given one fills the path's `{id}`. */
  idFields?: Exclude<keyof ProbeInput, 'capabilities'>[];
}

const CAPABILITIES: readonly Capability[] = [
  {
    id: 'okr.read',
    path: '/open-apis/okr/v1/periods',
    query: { page_size: 1 },
    requiredScopes: ['okr:okr.content:readonly'],
  },
  {
    id: 'task.read',
    path: '/open-apis/task/v2/tasks',
    query: { page_size: 1 },
    requiredScopes: ['task:task:read'],
  },
  {
    id: 'contact.user.read',
    path: '/open-apis/contact/v3/users/{id}',
    query: { user_id_type: 'open_id' },
    requiredScopes: ['contact:user.base:readonly'],
    idFields: ['openId', 'subjectOpenId', 'ownerOpenId', 'open_id'],
  },
  {
    id: 'calendar.read',
    path: '/open-apis/calendar/v4/calendars',
    requiredScopes: ['calendar:calendar:readonly'],
  },
  {
    id: 'bitable.read',
    path: '/open-apis/bitable/v1/apps/{id}/tables',
    query: { page_size: 1 },
    requiredScopes: ['bitable:app:readonly'],
    idFields: ['appToken', 'app_token', 'bitableAppToken'],
  },
];

/** Probes every capability if the input names none. */
export async function probeFeishuConnectorCapabilities(input: ProbeInput) {
  const ids = input.capabilities?.length ? input.capabilities : CAPABILITIES.map(({ id }) => id);
  const t = await getConnectorTranslator();
  const capabilities = [];
  const unknownIds = [];
  for (const id of new Set(ids)) {
    const capability = CAPABILITIES.find((one) => one.id === id);
    if (capability) capabilities.push(await probe(capability, input, t));
    else unknownIds.push(id);
  }
  return { ok: true, capabilities, unknownIds };
}

async function probe(capability: Capability, input: ProbeInput, t: ConnectorTranslator) {
  const { id, query, requiredScopes, idFields } = capability;
  const label = t(`capability.${id}`);
  const givenId = idFields?.map((field) => input[field]).find(Boolean);
  if (idFields && !givenId) {
    const missing = { ...failure(`${id} needs ${idFields[0]}`), code: 'MISSING_INPUT' };
    return { id, label, ...missing, status: 'needs_input', requiredScopes };
  }
  const path = capability.path.replace('{id}', () => encodeURIComponent(givenId ?? ''));
  const request = { id, label, method: 'GET', path, requiredScopes, transport: 'openapi' };
  const reply = await feishuConnectorOpenapiRequest({ path, query });
  if (!reply.ok) {
    const status = reply.code === 'NOT_BOUND' ? 'not_bound' : 'failed';
    return { ...request, ...failure(reply.error), status, code: reply.code };
  }
  const { data, ...outcome } = reply;
  const items = isRecord(data) && (data.items ?? data.calendar_list);
  const itemCount = Array.isArray(items) ? items.length : 0;
  return { ...request, ...outcome, status: 'available', itemCount };
}
