// Lets an app read team data with the bot's token. Nothing that passes here may change data.
import type { FeishuInput } from '../../../contracts/app-bridge/actions/feishu.ts';
import { isOneOf } from '../../../contracts/records.ts';
import { getActiveFeishuCredential } from '../current-bot.ts';
import { makeLarkClient } from '../lark/client.ts';
import { failure, failureOf } from './replies.ts';
import { type ConnectorTranslator, getConnectorTranslator } from './texts.ts';

const ROOT = '/open-apis/';
const FEISHU_OPENAPI_ALLOWED_METHODS = ['GET', 'POST'] as const;

/** Below `ROOT`. Each ends in a slash, so only whole segments match. */
const FEISHU_OPENAPI_ALLOWED_PREFIXES = [
  'okr/v1/',
  'task/v2/',
  'calendar/v4/',
  'contact/v3/users/',
  'contact/v3/departments/',
  'docx/v1/documents/',
  'wiki/v2/spaces/',
  'drive/v1/files/',
  'drive/v1/metas/',
  'bitable/v1/apps/',
];

/** The queries that the platform takes as POST. Its other POST endpoints write. */
const POST_QUERIES = [
  /^contact\/v3\/users\/batch_get_id$/,
  /^calendar\/v4\/(freebusy\/(list|batch)|calendars\/(search|primary|[^/]+\/events\/search))$/,
  /^drive\/v1\/metas\/batch_query$/,
  /^bitable\/v1\/apps\/[^/]+\/tables\/[^/]+\/records\/(search|batch_get)$/,
];

const refusal = (code: string, error: string) => ({ ...failure(error), code });

export async function feishuConnectorOpenapiRequest(input: FeishuInput<'openapiRequest'>) {
  const t = await getConnectorTranslator();
  const credential = getActiveFeishuCredential();
  if (!credential) return refusal('NOT_BOUND', t('binding.noCredential'));
  const method = (input.method || 'GET').toUpperCase();
  if (!isOneOf(FEISHU_OPENAPI_ALLOWED_METHODS, method)) {
    const allowed = FEISHU_OPENAPI_ALLOWED_METHODS.join('/');
    return refusal('METHOD_NOT_ALLOWED', t('proxy.method', { allowed, method }));
  }
  const path = (input.path ?? '').replace(/^\/?/, '/');
  const problem = findPathProblem(method, path, t);
  if (problem) return problem;
  try {
    const { data = null } = await makeLarkClient(credential).send({
      method,
      url: buildOpenapiUrl(path, input.query ?? {}),
      data: method === 'GET' ? undefined : input.body,
    });
    return { ok: true as const, activeCredentialSource: credential.source, feishuCode: 0, data };
  } catch (error) {
    return { ...failureOf('openapiRequest')(error), code: 'REQUEST_FAILED' };
  }
}

function findPathProblem(method: 'GET' | 'POST', path: string, t: ConnectorTranslator) {
  if (!path.startsWith(ROOT)) {
    return refusal('INVALID_PATH', t('proxy.noPath'));
  }
  // URL parsing resolves "%2e%2e" and drops tabs, and a server may decode "%2f".
  const isRewritten = new URL(path, 'https://host').pathname !== path;
  if (isRewritten || /\.\.|%(2e|2f|5c|25)/i.test(path)) {
    return refusal('INVALID_PATH', t('proxy.badPath'));
  }
  const endpoint = path.slice(ROOT.length);
  if (!FEISHU_OPENAPI_ALLOWED_PREFIXES.some((prefix) => `${endpoint}/`.startsWith(prefix))) {
    const error = t('proxy.outOfRange', { path });
    return { ...refusal('PATH_NOT_ALLOWED', error), action: 'configure_data_range' };
  }
  if (method === 'POST' && !POST_QUERIES.some((query) => query.test(endpoint))) {
    return refusal('METHOD_NOT_ALLOWED', t('proxy.postWrites', { path }));
  }
  return undefined;
}

/** A list repeats its key without brackets, unlike the SDK's own serializer. */
function buildOpenapiUrl(path: string, query: Record<string, unknown>): string {
  const pairs = Object.entries(query).flatMap(([key, values]) =>
    [values]
      .flat()
      .filter((value) => value !== undefined && value !== null)
      .map((value) => (typeof value === 'object' ? JSON.stringify(value) : String(value)))
      .map((value) => `${encodeURIComponent(key)}=${encodeURIComponent(value)}`),
  );
  return pairs.length > 0 ? `${path}?${pairs.join('&')}` : path;
}
