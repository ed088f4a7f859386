// Tool calls by others than the agent and the app itself, which need the same consent as the agent.
import { randomUUID } from 'node:crypto';
import type { ConfirmRequestLite, ToolCallResult } from '../../contracts/ipc/app-tools.ts';
import { getShadowEntry } from '../app-index/shadow-registry.ts';
import { callTool } from './app-tools.ts';
import { desktopFailure, errAppNotFound } from './errors.ts';
import { getDesktopInlineConfirmHandle } from './inline-confirm.ts';
import { readToolKinds } from './tool-declarations.ts';

const maxSummaryLength = 4000;

interface ForeignCall {
  appId: string;
  toolName: string;
  args: object;
  timeoutMs?: number | undefined;
  caller: NonNullable<ConfirmRequestLite['caller']>;
  /** Withdraws the question. */
  signal: AbortSignal;
}

export async function callToolWithConsent(call: ForeignCall): Promise<ToolCallResult> {
  const { appId, toolName, args, timeoutMs, caller, signal } = call;
  if (!getShadowEntry(appId)) return errAppNotFound(appId);
  const kind = readToolKinds(appId)(toolName);
  if (kind !== 'read') {
    const text = JSON.stringify(args);
    const argsSummary =
      text.length > maxSummaryLength ? `${text.slice(0, maxSummaryLength)}…` : text;
    const request = { toolUseId: randomUUID(), appId, toolName, kind, argsSummary, caller };
    const { outcome, reason } = await getDesktopInlineConfirmHandle().request(request, signal);
    if (outcome !== 'approved') {
      return desktopFailure('E_DENIED', `${toolName} was not allowed: ${reason ?? outcome}`);
    }
  }
  return callTool(appId, toolName, args, timeoutMs);
}
