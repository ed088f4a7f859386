// Drives an app's page through a list of steps, within a time budget.
import type { Page } from '@kivostrell/desktop-runtime/interface';
import {
  estimateSandboxInteractTimeoutMs,
  listSteps,
} from '../../../contracts/cli-bridge/interaction-budget.ts';
import type { InteractResponse, StepResult } from '../../../contracts/cli-bridge/runtime.ts';
import { messageOf } from '../../../contracts/message-of.ts';
import type { RuntimePage } from '../../app-views/runtime-page.ts';
import { BrowserCdpSession } from '../../page-debugger/cdp-session.ts';
import { BridgeError, type BridgeRequest, invalid } from '../http.ts';
import { runStep, type StepContext } from './interaction-steps.ts';
import { PageOperations } from './page-operations.ts';
import { requireRuntimePage } from './runtime-page.ts';
import { buildRuntimeSnapshot } from './snapshot.ts';

export async function serveInteraction(request: BridgeRequest): Promise<InteractResponse> {
  const { appId, input } = request;
  if (!Array.isArray(input.steps)) throw invalid('steps must be an array');
  const timeoutMs = estimateSandboxInteractTimeoutMs(input);
  const budget = new AbortController();
  const timer = setTimeout(() => budget.abort(), timeoutMs);
  const signal = AbortSignal.any([request.signal, budget.signal]);
  try {
    return await Promise.race([runSandboxInteract(appId, input, signal), rejectOnAbort(signal)]);
  } catch (error) {
    if (!signal.aborted) throw error;
    if (!budget.signal.aborted) {
      throw new BridgeError(499, 'E_ABORTED: sandbox_interact client disconnected', { timeoutMs });
    }
    throw new BridgeError(408, 'E_TIMEOUT: sandbox_interact exceeded aggregate timeout', {
      timeoutMs,
      message: `sandbox_interact timed out after ${timeoutMs}ms`,
    });
  } finally {
    clearTimeout(timer);
  }
}

async function runSandboxInteract(
  appId: string,
  input: BridgeRequest['input'],
  signal: AbortSignal,
): Promise<InteractResponse> {
  const runtime = await requireRuntimePage(appId);
  try {
    return await runSteps(runtime, input, signal);
  } finally {
    runtime.release();
  }
}

/** A failed step is recorded and the next one runs. Only an abort ends the interaction early. */
async function runSteps(
  { appId, page }: RuntimePage,
  input: BridgeRequest['input'],
  signal: AbortSignal,
): Promise<InteractResponse> {
  const includeScreenshot = input.includeScreenshot !== false;
  const context: StepContext = {
    page,
    operations: new PageOperations(page),
    signal,
    takeSnapshot: () => buildRuntimeSnapshot(appId, { includeScreenshot }),
    oldContents: input.restoreValue === true ? [] : undefined,
  };
  const allowFileChoosers = await suppressFileChoosers(page);
  try {
    const results: StepResult[] = [];
    for (const step of listSteps(input.steps)) {
      signal.throwIfAborted();
      results.push(await runStep(step, context));
    }
    const restores = await restoreFields(context);
    signal.throwIfAborted();
    const snapshot = input.includeSnapshot === false ? undefined : await context.takeSnapshot();
    const failed = results.find(({ ok }) => !ok);
    return { ok: !failed, appId, error: failed?.error, results, restores, snapshot };
  } finally {
    allowFileChoosers();
  }
}

/** A click on a file input would open a native dialog. If the page hangs, the steps report that. */
async function suppressFileChoosers(page: Page): Promise<() => void> {
  const session = new BrowserCdpSession(page, { domains: ['Page'], timeoutMs: 2_000 });
  const intercept = (enabled: boolean) =>
    session.send('Page.setInterceptFileChooserDialog', { enabled }).catch(() => {});
  await session.attach().catch(() => {});
  await intercept(true);
  return () => void intercept(false).then(() => session.detach());
}

async function restoreFields({ oldContents = [], operations, signal }: StepContext) {
  const restores: InteractResponse['restores'] = [];
  for (const { selector, content } of oldContents.toReversed()) {
    signal.throwIfAborted();
    try {
      await operations.restoreContent(selector, content);
      restores.push({ ok: true, selector });
    } catch (error) {
      restores.push({ ok: false, selector, error: messageOf(error) });
    }
  }
  return restores;
}

function rejectOnAbort(signal: AbortSignal): Promise<never> {
  return new Promise((_, reject) => signal.addEventListener('abort', () => reject(signal.reason)));
}
