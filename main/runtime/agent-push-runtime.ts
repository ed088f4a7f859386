// Delivers the results of an app's agent schedules, which wait in the engine's push store.
import type { PendingPushEntry, PushStore } from '@kivostrell/kivoagent';
import { messageOf } from '../../contracts/message-of.ts';
import type { JobIdentity } from './job-identity.ts';
import type { RuntimeWakeManager } from './runtime-wake-manager.ts';

type Wakes = Pick<RuntimeWakeManager, 'dispatchWake'>;

const tag = '[kivoagent:agent-push]';
/** The last pass of each app. A row is marked after its delivery, so two must not overlap. */
const passes = new Map<string, Promise<void>>();

function createAgentPushIdentity(entry: PendingPushEntry): JobIdentity {
  const firing = `${entry.schedule_id}:${entry.fired_at}`;
  return {
    lane: 'agent_push',
    sourceEventId: `${entry.app_id}:${firing}`,
    idempotencyKey: entry.idempotency_key || firing,
  };
}

/** Never rejects. A push that is refused or not received waits for the next pass. */
export function replayPendingPushes(store: PushStore, wakes: Wakes, appId: string): Promise<void> {
  const pass = Promise.resolve(passes.get(appId))
    .then(() => runPass(store, wakes, appId))
    .catch((error) => console.warn(`${tag} replay failed for ${appId}:`, messageOf(error)));
  passes.set(appId, pass);
  return pass;
}

async function runPass(store: PushStore, wakes: Wakes, appId: string): Promise<void> {
  let count = 0;
  for (const entry of store.getPendingPayloads(appId)) {
    const payload = parsePayload(entry);
    if (payload === undefined || (await dispatchPendingPushThroughRuntime(wakes, entry, payload))) {
      // At once: if a later push fails, or the desktop ends, this one must not arrive again.
      count += store.markDelivered([entry.id]);
    }
  }
  if (count > 0) console.log(`${tag} replayed ${count} push(es) → ${appId}`);
}

function parsePayload({ id, payload_json }: PendingPushEntry): unknown {
  try {
    return JSON.parse(payload_json);
  } catch (error) {
    console.warn(`${tag} corrupt payload_json for ${id}, skip + purge:`, messageOf(error));
    return undefined;
  }
}

async function dispatchPendingPushThroughRuntime(
  wakes: Wakes,
  entry: PendingPushEntry,
  payload: unknown,
): Promise<boolean> {
  const { delivered } = await wakes.dispatchWake({
    appId: entry.app_id,
    source: 'agent_push',
    reason: 'agent.push',
    payload,
    jobIdentity: createAgentPushIdentity(entry),
  });
  return delivered;
}
