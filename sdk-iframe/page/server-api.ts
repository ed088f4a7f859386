// The page's requests to the server that served it.
import type { AuthoringPlan } from '../../contracts/authoring/plan.ts';
import { readRunEvents } from '../../contracts/authoring/run-events.ts';
import type { PlannedRunRequest, RoutingCalls } from '../../contracts/authoring/run-request.ts';
import {
  bearerHeader,
  type LiveInputRequest,
  type RunStateReply,
  runEventsPath,
  type UploadReply,
} from '../../contracts/authoring/server-routes.ts';
import { getRecentConversationContext } from './items.ts';
import { getState, type Run } from './state.ts';

export const DIRECT_RUN_PREFIX = 'cli-run';

/** The server answered, with an error status. */
export class RequestRefused extends Error {
  readonly status: number;

  constructor(status: number, message: string) {
    super(message);
    this.status = status;
  }
}

async function request(path: string, init?: RequestInit): Promise<Response> {
  const token = new URLSearchParams(location.search).get('token') ?? '';
  const headers = { ...init?.headers, ...bearerHeader(token) };
  const response = await fetch(path, { ...init, headers });
  if (response.ok) return response;
  const { status, statusText } = response;
  const { error } = await response.json().catch(() => ({ error: statusText }));
  throw new RequestRefused(status, error || `Request failed (${status})`);
}

const post = (path: string, body: object, signal?: AbortSignal) =>
  request(path, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify(body),
    signal,
  });

const withoutEmpty = <Fields extends object>(fields: Fields) =>
  Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== '')) as Partial<Fields>;

/** A short model call about a message. The model route and the conversation are added here. */
export async function callRouting<Path extends keyof RoutingCalls>(
  path: Path,
  fields: RoutingCalls[Path]['request'],
): Promise<RoutingCalls[Path]['reply']> {
  const { route, understandingRoute } = getState().config;
  const hasOwnRoute = Object.values(understandingRoute).some(Boolean);
  const response = await post(path, {
    ...withoutEmpty(route),
    // The run's protocol says nothing about another address.
    ...(hasOwnRoute && { protocol: undefined }),
    ...withoutEmpty(understandingRoute),
    transcriptContext: getRecentConversationContext(),
    locale: getState().locale,
    ...fields,
  });
  return response.json();
}

export async function startRunStream(run: Run, body: PlannedRunRequest) {
  const { signal } = run.controller;
  const path = run.isDirect ? '/api/cli-chat' : '/api/orchestrator-create';
  return readRunEvents(await post(path, withoutEmpty(body), signal));
}

/** Resolves to the plan as it is afterwards. Neither action calls the model. */
export async function postPlanAction(planId: string, action: 'approve' | 'reject', body = {}) {
  const response = await post(`/api/authoring-plans/${encodeURIComponent(planId)}/${action}`, body);
  return ((await response.json()) as { plan: AuthoringPlan }).plan;
}

/** The events that the page has not seen yet. */
export async function reopenRunStream(run: Run) {
  const { signal } = run.controller;
  return readRunEvents(await request(runEventsPath(run.id, run.appId, run.lastSeq), { signal }));
}

/** Undefined if the server cannot tell. */
export function fetchRunState({ id, appId, controller }: Run): Promise<RunStateReply | undefined> {
  const query = new URLSearchParams({ appId, runId: id });
  return request(`/api/chat/state?${query}`, { signal: controller.signal })
    .then((response) => response.json())
    .catch(() => undefined);
}

/** Resolves to whether the run accepted the input. */
export async function sendLiveInput(runId: string, input: LiveInputRequest): Promise<boolean> {
  try {
    await post(`/api/chat/${runId}/input`, input);
    return true;
  } catch (error) {
    console.warn('[sdk-iframe] live input failed', error);
    return false;
  }
}

/** A server that cannot be reached has no run left to stop. */
export function requestAbort(runId: string): void {
  const route = runId.startsWith(DIRECT_RUN_PREFIX) ? 'cli-chat' : 'chat';
  request(`/api/${route}/${runId}/abort`, { method: 'POST', keepalive: true }).catch(() => {});
}

/** Resolves to the file's path on the server. */
export async function uploadFile(
  appId: string,
  file: File,
  name: string,
  signal: AbortSignal,
): Promise<string> {
  const query = new URLSearchParams({ appId, name });
  const response = await request(`/api/upload?${query}`, { method: 'POST', body: file, signal });
  return ((await response.json()) as UploadReply).path;
}
