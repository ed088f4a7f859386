// Apps ask the agent to work for them later; the results come back as pushes.
import { existsSync } from 'node:fs';
import type { DueJob, JobReply, RunEndedEvent } from '@kivostrell/kivoagent';
import type { ActionReply } from '../../contracts/app-bridge/actions.ts';
import { BridgeError } from '../../contracts/app-bridge/errors.ts';
import { MAIN_CHAT_APP_ID } from '../../contracts/engine/vocabulary.ts';
import { MAX_SIDE_EFFECT_TAG_LENGTH } from '../../contracts/ipc/runtime.ts';
import {
  type AgentScheduleRequest,
  validateAgentScheduleRequest,
} from '../../contracts/requests/agent-schedule.ts';
import { checkOrPromptWcvPermission } from '../app-access/consent.ts';
import { mayAskUser, noteDecline } from '../app-access/declined-questions.ts';
import { getAppPermissions } from '../app-access/permission-store.ts';
import { isUnattended } from '../app-access/unattended.ts';
import { resolveActiveDir } from '../app-home/app-layout.ts';
import { nameOfApp } from '../app-home/app-name.ts';
import { getAppContainerDir } from '../app-home/app-paths.ts';
import { findDialogWindow } from '../app-views/dialog-window.ts';
import { getKivoAgentEngine } from '../engine-bridge/engine-bridge.ts';
import { getPushStore } from '../engine-bridge/engine-module.ts';
import { recordRunEndedToLedger } from '../engine-bridge/runs/run-ledger.ts';
import type { Caller } from '../ipc/registry.ts';
import { replayPendingPushes } from '../runtime/agent-push-runtime.ts';
import { callModelForApp } from '../runtime/app-inference.ts';
import { MAX_CHAIN_MS } from '../runtime/recursion-fuse.ts';
import { getAdmission, getWakeManager } from '../runtime/services.ts';
import { forgetApprovals, isApproved, isPreauthorized, listApprovals } from './approvals.ts';
import { findDeclaration } from './cron-fingerprint.ts';
import { deliverDueTasks } from './due-tasks.ts';
import { describeTask } from './late-task.ts';
import { askForPreauth, listPreauthRequests } from './preauth-requests.ts';

const permission = 'agent_push';
/** The shortest period of a cron expression. */
const imminentMs = 60_000;
/** What an agent run is charged beyond its prompt: instructions, tool results and the answer. */
const agentRunTokens = 4096;

const refuse = (error: string) => ({ ok: false, error }) as const;

export async function scheduleAgentRun(appId: string, given: unknown): Promise<JobReply> {
  if (!getKivoAgentEngine()) return refuse('NOT_RUNNING');
  const { valid, error = 'unknown' } = validateAgentScheduleRequest(given);
  if (!valid) return refuse(`INVALID_ARGS: ${error}`);
  const request = given as AgentScheduleRequest;
  const window = findDialogWindow(appId);
  if (!window || window.isDestroyed || isUnattended(appId)) {
    return refuse('PERMISSION_PROMPT_UNAVAILABLE');
  }
  if (!(await checkOrPromptWcvPermission(window, appId, permission))) {
    return refuse('PERMISSION_DENIED');
  }
  const problem = findPreauthProblem(appId, request) ?? findLoop(appId, request);
  if (problem) return refuse(problem);
  // The engine may have been replaced while the user was being asked.
  return getKivoAgentEngine()?.scheduleJob({ ...request }, appId) ?? refuse('NOT_RUNNING');
}

function findPreauthProblem(appId: string, { preauth = [] }: AgentScheduleRequest) {
  if (preauth.some(({ side_effect_tag }) => side_effect_tag.length > MAX_SIDE_EFFECT_TAG_LENGTH)) {
    return 'INVALID_ARGS: preauth must be array of {tool_name, schema_hash, side_effect_tag}';
  }
  const forged = preauth.find((fingerprint) => !isApproved(appId, fingerprint));
  return forged && `PERMISSION_DENIED: the user has not approved "${forged.tool_name}"`;
}

/** An app that answers each result with a run that is due at once is waking itself in a loop. */
function findLoop(appId: string, { fireAt = '' }: AgentScheduleRequest): string | undefined {
  const now = Date.now();
  const isImminent = Date.parse(fireAt) - now < imminentMs;
  if (!isImminent) return undefined;
  const chainId = `imminent-schedules:${Math.floor(now / MAX_CHAIN_MS)}`;
  const verdict = getAdmission().fuse.admit({ appId, chainId, kind: 'job' });
  return verdict.ok ? undefined : verdict.rejectReason;
}

export async function unscheduleAgentRun(appId: string, scheduleId = ''): Promise<JobReply> {
  const engine = getKivoAgentEngine();
  if (!engine) return refuse('NOT_RUNNING');
  if (!scheduleId.trim()) return refuse('INVALID_ARGS: scheduleId must be a non-empty string');
  return engine.removeJob(scheduleId, appId);
}

/** The declarations that the user was asked about because they had changed, since the start. */
const renewed = new Set<string>();

/** Asks again for the tools that scheduled runs may no longer call, because an edit has reworded them. */
export async function renewApprovals(appId: string): Promise<void> {
  const allowed = (await getKivoAgentEngine()?.listJobPreauths(appId)) ?? [];
  const outdated = allowed.filter((one) => isApproved(appId, one) && !isPreauthorized(appId, one));
  for (const toolName of new Set(outdated.map(({ tool_name }) => tool_name))) {
    const found = findDeclaration({ appId, installDir: resolveActiveDir(appId), toolName });
    const declaration = JSON.stringify([appId, found]);
    if (!found.ok || renewed.has(declaration)) continue;
    renewed.add(declaration);
    await preauthorizeTool(appId, toolName);
  }
}

/** An approval that still holds is returned without asking again. */
export async function preauthorizeTool(
  appId: string,
  toolName: string,
  frame?: Caller,
): Promise<ActionReply<'kivoagent:agent:preauthorize'>> {
  const found = findDeclaration({ appId, installDir: resolveActiveDir(appId), toolName });
  if (!found.ok) return refuse(`${found.error.code}: ${found.error.message}`);
  const known = listApprovals(appId).findLast(
    (approval) => approval.tool_name === toolName && isPreauthorized(appId, approval),
  );
  if (known) return { ok: true, fingerprint: known };
  const isAsking = listPreauthRequests().some((request) => request.appId === appId);
  if (isAsking || isUnattended(appId) || !mayAskUser(appId)) {
    return refuse('PERMISSION_PROMPT_UNAVAILABLE');
  }

  const { description, kind, inputSchema } = found.tool;
  const fingerprint = await askForPreauth(
    {
      isRenewal: frame === undefined,
      appId,
      appName: nameOfApp(appId),
      tool: {
        name: toolName,
        description: typeof description === 'string' ? description : undefined,
        kind: kind === 'write' || kind === 'exec' ? kind : undefined,
      },
      inputSchemaPreview: inputSchema,
    },
    frame,
  );
  if (fingerprint) return { ok: true, fingerprint };
  noteDecline(appId);
  return refuse('PERMISSION_DENIED');
}

/** Runs a due job, unless its app has lost the right to it. A throw becomes the job's result. */
export async function guardJob(
  job: DueJob,
  run: (onEnded: (event: RunEndedEvent) => void) => Promise<string>,
): Promise<string> {
  const { appId, prompt, context } = job;
  // The result goes to the chat, which then does the task itself.
  if (appId === MAIN_CHAT_APP_ID) return describeTask(job);
  if (!existsSync(getAppContainerDir(appId))) {
    await removeAppSchedules(appId);
    throw new Error('NOT_FOUND: the app has been deleted');
  }
  if (!getAppPermissions().isAllowed(appId, permission, false)) {
    throw new Error('PERMISSION_DENIED');
  }
  const request = { appId, prompt, appData: context, maxTokens: agentRunTokens };
  const outcome = await callModelForApp(request, async () => {
    let hasUsedModel = false;
    const onEnded = (event: RunEndedEvent) => {
      recordRunEndedToLedger(event, { appId });
      hasUsedModel = event.stats.outputTokens > 0;
    };
    // A run that fails each time must meet the budget too, but not one that found no network.
    return run(onEnded).then(
      (text) => ({ text }),
      (error) => (hasUsedModel ? { error } : Promise.reject(error)),
    );
  }).catch((error) => {
    throw error instanceof BridgeError ? new Error(`${error.code}: ${error.message}`) : error;
  });
  if ('error' in outcome) throw outcome.error;
  return outcome.text;
}

export async function replayPendingPushesForApp(appId: string): Promise<void> {
  const store = getPushStore();
  if (store && appId === MAIN_CHAT_APP_ID) return deliverDueTasks(store);
  if (store) await replayPendingPushes(store, getWakeManager(), appId);
}

/** Without an engine the jobs stay stored until `guardJob` meets one of them. */
export async function removeAppSchedules(appId: string): Promise<void> {
  forgetApprovals(appId);
  await getKivoAgentEngine()?.removeAppJobs(appId);
  const store = getPushStore();
  store?.markDelivered(store.getPendingPayloads(appId).map(({ id }) => id));
}
