// Looks into an app's page for the agent. An app that isn't open gets a headless view. Steps run in a
// trial copy, which the run's later probes see too; only a persistent batch changes the app itself.
import { JOURNEYS_FILE, parseJourneys } from '../../contracts/journeys/journeys.ts';
import type { JourneyResult } from '../../contracts/journeys/result.ts';
import { messageOf } from '../../contracts/message-of.ts';
import type { ProbeRequest, ProbeResult } from '../../contracts/probe/provider.ts';
import { ownValue } from '../../contracts/records.ts';
import { openRuntimePage } from '../app-views/runtime-page.ts';
import type { AppViewEntry } from '../app-views/view-entry.ts';
import { withBrowserTabQueue } from '../page-debugger/tab-queue.ts';
import { withInterruptiblePage } from './evaluate.ts';
import { onlyReads, parseBatch, runInteractionBatch } from './interaction-batch.ts';
import {
  closeProbedCopies,
  closeProbedCopy,
  findProbedCopy,
  openProbedCopy,
} from './probed-copies.ts';
import { runQuery, runScript, runStorage } from './readers.ts';
import { runScreenshot } from './screenshot.ts';

export { closeProbedCopies };

const actions: Record<
  Exclude<ProbeResult['action'], 'journeys'>,
  (entry: AppViewEntry, request: ProbeRequest) => Promise<object>
> = {
  'interaction-batch': async (entry, request) => ({
    features: await runInteractionBatch(entry, request),
  }),
  query: async (entry, { selectors, includeHtml }) => ({
    results: await runQuery(entry, selectors, includeHtml === true),
  }),
  script: async (entry, { code, timeoutMs, isOffline }) => ({
    value: await runScript(entry, code, timeoutMs, isOffline === true),
  }),
  storage: runStorage,
  screenshot: async (entry) => ({ base64Png: await runScreenshot(entry) }),
};

/** `runOfAgent` stands for the agent's run. When it ends, pass it to `closeProbedCopies`. */
export async function probeApp(
  appId: string,
  request: ProbeRequest,
  runOfAgent?: object,
): Promise<ProbeResult> {
  const { action } = request;
  if (action === 'journeys') return { action, results: await goJourneys(appId, request.journeys) };
  const act = ownValue<(typeof actions)['query']>(actions, action);
  if (!act) throw new Error(`probe_app: unknown action "${action}"`);

  return withBrowserTabQueue(`probe:${appId}`, async () => {
    const run = runOfAgent ?? {};
    const probedId = await choosePage(appId, request, run);
    const runtime = probedId && (await openRuntimePage(probedId));
    if (!runtime) {
      const message = `probe_app: app "${appId}" is not running in an app view, and could not be loaded`;
      throw Object.assign(new Error(message), { code: 'PROBE_ENV_UNAVAILABLE' });
    }
    try {
      const result = await withInterruptiblePage(runtime, () => act(runtime, request));
      return { action, ...result } as ProbeResult;
    } finally {
      runtime.release();
      if (!runOfAgent) closeProbedCopies(run);
    }
  });
}

/** Those given in place of the app's own. */
async function goJourneys(appId: string, given: unknown): Promise<JourneyResult[]> {
  const { readJourneys, tryJourneys } = await import('../journeys/try-journeys.ts');
  const journeys = given ? parseJourneys(JSON.stringify(given)) : await readJourneys(appId);
  if (!journeys) throw new Error(`probe_app: ${appId} has no ${JOURNEYS_FILE}`);
  return tryJourneys(appId, journeys);
}

/** The id of the page to probe: the app's own, or that of a copy. */
async function choosePage(appId: string, request: ProbeRequest, run: object) {
  const batch = request.action === 'interaction-batch' ? parseBatch(request) : undefined;
  if (batch?.isolationMode === 'persistent') {
    closeProbedCopy(appId, run);
    return appId;
  }
  if (!batch || onlyReads(batch)) return (await findProbedCopy(appId, run)) ?? appId;
  return openProbedCopy(appId, run).catch((error) => {
    console.warn(`[probe-provider] no copy of ${appId} could be opened:`, messageOf(error));
    return undefined;
  });
}
