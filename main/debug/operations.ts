// The operations of the debug API. Each validates its request and answers failures as values.
// The engine calls them directly; other callers go through the rate limits and audit of channels.ts.
import type { CheckOptions } from '../../contracts/debug/check.ts';
import type { InspectOptions } from '../../contracts/debug/inspect.ts';
import type { PreviewOptions } from '../../contracts/debug/preview.ts';
import { type FetchRefOptions, REF_ID_RE } from '../../contracts/debug/refs.ts';
import type { DocOptions } from '../../contracts/debug/rule-docs.ts';
import { validateSettleOptions } from '../../contracts/debug/settle.ts';
import type { SimulateRequest } from '../../contracts/debug/simulate.ts';
import { getAppViewManager } from '../app-views/current-manager.ts';
import type { AppViewEntry } from '../app-views/view-entry.ts';
import { runCheck } from './check/check-runner.ts';
import { runInspection } from './inspect/inspect-runner.ts';
import { previewPatch } from './preview.ts';
import { orFailure, Refusal } from './refusal.ts';
import { resolveRuleDoc } from './rule-docs.ts';
import { getRunStore, isRunId } from './runs.ts';
import { runSimulation } from './simulate/simulate-driver.ts';

export const isValidAppId = (value: unknown): value is string =>
  typeof value === 'string' && /^[\w.-]{1,128}$/.test(value);

export const check = (appId: string, request?: CheckOptions) =>
  orFailure(async () => {
    const entry = findView(appId, 'debug.check');
    const options = request ?? {};
    if (options.run_id !== undefined) requireRunId(options.run_id);
    if (!Array.isArray(options.actions ?? [])) throw invalid('actions must be an array');
    const [issue] = validateSettleOptions(options.options?.settle);
    if (issue) throw invalid(`settle: ${issue.field} ${issue.reason}`);
    if (options.baseline !== 'clean') return runCheck(entry, options);
    await getAppViewManager()?.reloadWithState(appId);
    return runCheck(findView(appId), options);
  });

export const inspect = (appId: string, options?: InspectOptions) =>
  orFailure(() => {
    const entry = findView(appId);
    if (options?.run_id !== undefined) requireRunId(options.run_id);
    return runInspection(entry, options ?? {});
  });

export const simulate = (appId: string, request?: SimulateRequest) =>
  orFailure(() => {
    const entry = findView(appId);
    if (!Array.isArray(request?.steps)) throw invalid('steps must be an array');
    if (request.options?.isolated_session) {
      throw invalid("isolated_session is not supported: a simulation works on the user's data");
    }
    return runSimulation(entry, request);
  });

export const preview = (appId: string, options: PreviewOptions) =>
  orFailure(() => {
    requireAppId(appId);
    return previewPatch(options);
  });

export const doc = (options?: DocOptions) =>
  orFailure(() => {
    if (typeof options?.ruleId !== 'string' || !options.ruleId) throw invalid('ruleId is required');
    return resolveRuleDoc(options);
  });

export const fetchRef = (runId: string, refId: string, options?: FetchRefOptions) =>
  orFailure(() => {
    requireRunId(runId);
    if (typeof refId !== 'string' || !REF_ID_RE.test(refId)) throw invalid('Invalid refId format');
    const store = getRunStore(runId);
    if (!store) throw new Refusal('RUN_ID_NOT_FOUND', `Run "${runId}" not found`);
    const fetched = store.fetch(refId, options ?? {});
    if (!fetched.ok) throw new Refusal('REF_NOT_FOUND', fetched.error);
    return fetched;
  });

export const invalid = (message: string) => new Refusal('IPC_INVALID_INPUT', message);

export function requireRunId(runId: unknown): asserts runId is string {
  if (!isRunId(runId)) throw invalid('Invalid runId format');
}

function requireAppId(appId: unknown): void {
  if (!isValidAppId(appId)) throw invalid('Invalid appId format');
}

function findView(appId: string, caller?: string): AppViewEntry {
  requireAppId(appId);
  const entry = getAppViewManager()?.getViewEntry(appId);
  if (!entry)
    throw new Refusal('IPC_APP_NOT_FOUND', `App "${appId}" not found or not loaded`, caller);
  if (entry.page.isDestroyed)
    throw new Refusal('IPC_WEBCONTENTS_DESTROYED', 'WebContents has been destroyed');
  return entry;
}
