// Tool calls by others than the agent and the app itself, which need the same consent as the agent.
import { randomUUID } from 'node:crypto';
import { replaceInvisible } from '@kivostrell/node-kit/invisible-text';
import type {
  ConfirmDecisionLite,
  ConfirmRequestLite,
  ToolCallResult,
} from '../../contracts/ipc/app-tools.ts';
import { getShadowEntry } from '../app-index/shadow-registry.ts';
import type { Caller } from '../ipc/registry.ts';
import { callTool } from './app-tools.ts';
import { desktopFailure, errAppNotFound } from './errors.ts';
import { getDesktopInlineConfirmHandle } from './inline-confirm.ts';
import { readToolKinds } from './tool-declarations.ts';

const maxSummaryLength = 4000;
type Decision = Promise<ConfirmDecisionLite>;

/** The open and the refused questions of pages that want to read another app's data. */
const readQuestions = new Map<string, Decision>();

interface ForeignCall {
  appId: string;
  toolName: string;
  args: object;
  timeoutMs?: number | undefined;
  caller: NonNullable<ConfirmRequestLite['caller']>;
  /** The calling page, if it is one. */
  frame?: Caller;
  /** Withdraws the question. */
  signal: AbortSignal;
}

export async function callToolWithConsent(call: ForeignCall): Promise<ToolCallResult> {
  const { appId, toolName, args, timeoutMs, caller, frame, signal } = call;
  if (!getShadowEntry(appId)) return errAppNotFound(appId);
  const kind = readToolKinds(appId)(toolName);
  const request = { toolUseId: randomUUID(), appId, toolName, kind, caller };
  const { outcome, reason } =
    kind === 'read'
      ? await askToRead(request, frame)
      : await ask({ ...request, argsSummary: summarize(args) }, signal);
  if (outcome !== 'approved') {
    return desktopFailure('E_DENIED', `${toolName} was not allowed: ${reason ?? outcome}`);
  }
  return callTool(appId, toolName, args, timeoutMs);
}

const ask = (request: ConfirmRequestLite, signal: AbortSignal) =>
  getDesktopInlineConfirmHandle().request(request, signal);

/**
 * An answer covers all reading tools of the app. Calls that come meanwhile wait for the same one, and
 * a refusal holds until the page is gone, because pages read at start and then again and again.
 */
function askToRead(request: ConfirmRequestLite, frame: Caller | undefined): Decision {
  // An outside client has been let in to the app's public tools by the user.
  if (!frame) return Promise.resolve({ outcome: 'approved' });
  const key = `${frame.frameId} ${request.appId}`;
  const open = readQuestions.get(key);
  if (open) return open;
  const gone = new AbortController();
  const stopWatching = frame.onGone(() => {
    readQuestions.delete(key);
    gone.abort();
  });
  const decision = ask(request, gone.signal);
  readQuestions.set(key, decision);
  void decision.then(({ reason }) => {
    if (reason === 'user_denied') return;
    stopWatching();
    readQuestions.delete(key);
  });
  return decision;
}

function summarize(args: object): string {
  const text = replaceInvisible(JSON.stringify(args));
  return text.length > maxSummaryLength ? `${text.slice(0, maxSummaryLength)}…` : text;
}
