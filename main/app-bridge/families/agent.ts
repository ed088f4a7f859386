import { existsSync } from 'node:fs';
import { DatabaseSync } from 'node:sqlite';
import { agentActions } from '../../../contracts/app-bridge/actions/agent.ts';
import type { ActionPayload, ActionReply } from '../../../contracts/app-bridge/actions.ts';
import { BridgeError } from '../../../contracts/app-bridge/errors.ts';
import { messageOf } from '../../../contracts/message-of.ts';
import { isRecord } from '../../../contracts/records.ts';
import { validateMemoryAgentQuery } from '../../../contracts/requests/memory-query.ts';
import { lazy } from '../../core/lazy.ts';
import { RateLimit } from '../../core/rate-limit.ts';
import { emitAppEvent, getKivoAgentEngine } from '../../engine-bridge/engine-bridge.ts';
import { getMemoryDbPath } from '../../engine-bridge/engine-folders.ts';
import { runAppChat } from '../../engine-bridge/runs/app-runs.ts';
import { callModelForApp } from '../../runtime/app-inference.ts';
import { type BridgeCall, defineFamily } from '../family.ts';
import { toModelCallError } from '../model-call-error.ts';

const schedules = lazy(() => import('../../agent-schedules/schedules.ts'));
const chats = new RateLimit(30, 60_000);
const maxAppDataLength = 20_480;
const maxSeedBytes = 65_536;

export const agentFamily = defineFamily(agentActions, {
  'kivoagent.chat': chat,
  'kivoagent.notify': (event, { appId }) => emitAppEvent({ ...event, appId }),
  'kivoagent:memory-agent:query': ({ sql }) => ({ ok: true, rows: queryMemory(sql) }),
  'kivoagent:agent:schedule': async (request, { appId }) =>
    (await schedules.load()).scheduleAgentRun(appId, request),
  'kivoagent:agent:unschedule': async ({ scheduleId }, { appId }) =>
    (await schedules.load()).unscheduleAgentRun(appId, scheduleId),
  'kivoagent:agent:preauthorize': async ({ toolName }, { appId, frame }) =>
    (await schedules.load()).preauthorizeTool(appId, toolName, frame),
  'kivoagent:domain-seed:upsert': upsertDomainSeed,
});

async function chat(given: ActionPayload<'kivoagent.chat'>, { appId }: BridgeCall) {
  if (!chats.allows(appId)) throw new BridgeError('RATE_LIMITED', 'At most 30 turns a minute');
  const { message, systemContext, appData, chainId } = given;
  const fits = isRecord(appData) && JSON.stringify(appData).length <= maxAppDataLength;
  const context = { appId, ...(systemContext && { systemContext }), ...(fits && { appData }) };
  return callModelForApp({ ...context, prompt: message, chainId }, () =>
    runAppChat(getKivoAgentEngine(), { ...context, message }).catch(async (error) => {
      throw await toModelCallError(messageOf(error), error.code);
    }),
  );
}

function queryMemory(sql: string): unknown[] {
  const verdict = validateMemoryAgentQuery(sql);
  if (!verdict.valid) throw new BridgeError('DB_ERROR', verdict.error);
  const path = getMemoryDbPath();
  if (!existsSync(path)) return [];
  const database = new DatabaseSync(path, { readOnly: true });
  try {
    return database.prepare(verdict.normalizedSql).all().slice(0, verdict.limit);
  } catch (error) {
    throw new BridgeError('DB_ERROR', messageOf(error));
  } finally {
    database.close();
  }
}

async function upsertDomainSeed(
  seed: ActionPayload<'kivoagent:domain-seed:upsert'>,
  { appId }: BridgeCall,
): Promise<ActionReply<'kivoagent:domain-seed:upsert'>> {
  const refuse = (error: string) => ({ ok: false, error }) as const;
  const { inline, force } = seed;
  const engine = getKivoAgentEngine();
  if (!engine) return refuse('NOT_RUNNING');
  if ('path' in seed) {
    return refuse('UNSUPPORTED_PATH: domain_seed.path is not supported in Phase 2; use inline');
  }
  if (!inline) return refuse('INVALID_INPUT: inline must be a non-empty string');
  if (Buffer.byteLength(inline) > maxSeedBytes) {
    return refuse('INLINE_TOO_LARGE: exceeds 64 KB limit');
  }
  return engine
    .upsertDomainSeed({ appId, inline, ...(typeof force === 'boolean' && { force }) })
    .catch((error) => refuse(messageOf(error) || 'UPSERT_FAILED'));
}
