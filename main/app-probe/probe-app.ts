// Looks into an app's live page for the agent. An app that isn't open gets a headless view.
import type { ProbeRequest, ProbeResult } from '../../contracts/probe/provider.ts';
import { ownValue } from '../../contracts/records.ts';
import { openRuntimePage } from '../app-views/runtime-page.ts';
import type { AppViewEntry } from '../app-views/view-entry.ts';
import { withBrowserTabQueue } from '../page-debugger/tab-queue.ts';
import { withInterruptiblePage } from './evaluate.ts';
import { runInteractionBatch } from './interaction-batch.ts';
import { runQuery, runScript, runStorage } from './readers.ts';
import { runScreenshot } from './screenshot.ts';

const actions: Record<
  ProbeResult['action'],
  (entry: AppViewEntry, request: ProbeRequest) => Promise<object>
> = {
  'interaction-batch': async (entry, request) => ({
    features: await runInteractionBatch(entry, request),
  }),
  query: async (entry, { selectors, includeHtml }) => ({
    results: await runQuery(entry, selectors, includeHtml === true),
  }),
  script: async (entry, { code, timeoutMs }) => ({
    value: await runScript(entry, code, timeoutMs),
  }),
  storage: runStorage,
  screenshot: async (entry) => ({ base64Png: await runScreenshot(entry) }),
};

export async function probeApp(appId: string, request: ProbeRequest): Promise<ProbeResult> {
  const { action } = request;
  const run = ownValue<(typeof actions)['query']>(actions, action);
  if (!run) throw new Error(`probe_app: unknown action "${action}"`);

  // One at a time: a second batch would save the first one's changes as the user's data.
  return withBrowserTabQueue(`probe:${appId}`, async () => {
    const runtime = await openRuntimePage(appId);
    if (!runtime) {
      const message = `probe_app: app "${appId}" is not running in an app view, and could not be loaded`;
      throw Object.assign(new Error(message), { code: 'PROBE_ENV_UNAVAILABLE' });
    }
    try {
      const result = await withInterruptiblePage(runtime, () => run(runtime, request));
      return { action, ...result } as ProbeResult;
    } finally {
      runtime.release();
    }
  });
}
