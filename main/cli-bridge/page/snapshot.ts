// An app's live state in one read, for a client that cannot see its window.
import { callSource } from '@kivostrell/desktop-runtime';
import type { Page } from '@kivostrell/desktop-runtime/interface';
import type {
  RealInputProbe,
  RuntimeSnapshot,
  RuntimeSnapshotOpts,
  VisualProbe,
} from '../../../contracts/cli-bridge/runtime.ts';
import { messageOf } from '../../../contracts/message-of.ts';
import { getAppBranchFreshnessState } from '../../app-branch/freshness.ts';
import { readMeta } from '../../app-branch/meta.ts';
import { getActiveAppMode, getAppContainerDir } from '../../app-home/app-paths.ts';
import { originalIdOf } from '../../app-home/trial-copies.ts';
import { getAppViewManager } from '../../app-views/current-manager.ts';
import { openRuntimePage, type RuntimePage } from '../../app-views/runtime-page.ts';
import { getDesktop } from '../../core/desktop.ts';
import { MAX_TAIL } from '../../logs/log-reader.ts';
import { getAppHealthMonitor } from '../../logs/services.ts';
import { checkInstallPrerequisites, readCliRev } from '../app-info.ts';
import { type BridgeRequest, clamp, optionalNumber, optionalText } from '../http.ts';
import { readAllLogs } from '../logs.ts';
import { cliBridgePorts } from '../ports.ts';
import { runtimeEval } from './evidence-queue.ts';
import { PageOperations } from './page-operations.ts';
import { listRecentFiles } from './recent-files.ts';
import { captureRuntimeScreenshot } from './screenshot.ts';
import { probeVisuals } from './visual-probe.ts';

const DEFAULT_TAIL = 120;
const VISUAL_PROBE_TIMEOUT_MS = 4_000;

export function serveSnapshot(request: BridgeRequest): Promise<RuntimeSnapshot> {
  const { appId, input } = request;
  const realInputProbe = String(input.realInputProbe) === 'true';
  if (realInputProbe) checkInstallPrerequisites(request, appId);
  return buildRuntimeSnapshot(appId, {
    tail: optionalNumber(input.tail),
    since: optionalText(input.since),
    includeScreenshot: String(input.includeScreenshot) !== 'false',
    hitTestSelector: optionalText(input.hitTestSelector),
    inputTestSelector: optionalText(input.inputTestSelector),
    inputTestText: optionalText(input.inputTestText),
    realInputProbe,
  });
}

/** An app without a page still gets a record. */
export async function buildRuntimeSnapshot(
  appId: string,
  options: RuntimeSnapshotOpts,
): Promise<RuntimeSnapshot> {
  const startedAt = performance.now();
  const runtime = await openRuntimePage(appId);
  const pageParts = await inspectPage(runtime?.page, options).finally(runtime?.release);
  // A trial copy has no container and no logs of its own.
  const installedId = originalIdOf(appId);
  const appDir = getAppContainerDir(installedId);
  const tail = clamp(Math.floor(options.tail ?? DEFAULT_TAIL), 1, MAX_TAIL);
  const [{ entries, truncated }, health, recentFiles, lacksBranchChanges] = await Promise.all([
    readAllLogs(installedId, tail, options.since),
    getAppHealthMonitor()
      .read(installedId)
      .catch(() => null),
    listRecentFiles(appDir),
    showsOlderCopy(installedId),
  ]);
  return {
    schema: 'kivostrell.desktop.runtime-snapshot.v1',
    ok: true,
    appId,
    generatedAt: new Date().toISOString(),
    durationMs: Math.round(performance.now() - startedAt),
    webContents: await describePage(appId, runtime),
    ...pageParts,
    timeline: { entries, truncated },
    processes: { bridgePid: process.pid, ...cliBridgePorts.listProcesses(appId) },
    install: { rev: readCliRev(installedId), appDir, lacksBranchChanges, recentFiles },
    health,
  };
}

/** The user has left the editor, so the view is back on the stable copy. */
async function showsOlderCopy(appId: string): Promise<boolean> {
  if (getActiveAppMode(appId) !== 'main') return false;
  const meta = await readMeta(getAppContainerDir(appId)).catch(() => null);
  return (await getAppBranchFreshnessState(appId, meta)).hasBranchChanges;
}

async function inspectPage(
  page: Page | undefined,
  options: RuntimeSnapshotOpts,
): Promise<Pick<RuntimeSnapshot, 'visual' | 'realInput' | 'screenshot'>> {
  if (!page) {
    return {
      visual: { ok: false, error: 'the page is unavailable' },
      realInput: null,
      screenshot: null,
    };
  }
  const { hitTestSelector, inputTestSelector } = options;
  const hitTestSelectors = [hitTestSelector, inputTestSelector].filter((one) => one !== undefined);
  const script = callSource(probeVisuals, hitTestSelectors);
  const label = 'runtime visual probe';
  return {
    visual: await runtimeEval<VisualProbe>(page, script, label, VISUAL_PROBE_TIMEOUT_MS).catch(
      (error) => ({ ok: false, error: messageOf(error) }) as const,
    ),
    realInput: options.realInputProbe ? await runRealInputProbe(page, options) : null,
    screenshot: options.includeScreenshot === false ? null : await captureRuntimeScreenshot(page),
  };
}

async function runRealInputProbe(
  page: Page,
  { inputTestSelector, inputTestText: text = 'qs-probe' }: RuntimeSnapshotOpts,
): Promise<RealInputProbe> {
  const operations = new PageOperations(page);
  const selector = inputTestSelector ?? (await operations.findFirstEditableSelector());
  if (!selector) return { ok: false, reason: 'no editable control found' };
  try {
    const before = await operations.readControlValue(selector);
    const content = await operations.readContent(selector);
    const point = await operations.resolveInteractionPoint({ selector });
    const typeAndRead = async () => {
      await operations.type(point, selector, text);
      return operations.readControlValue(selector);
    };
    // Also if the typing has failed half-way.
    const after = await typeAndRead().finally(
      () => content && operations.restoreContent(selector, content),
    );
    const changed = before.ok && after.ok ? before.value !== after.value : null;
    const inputTextLength = text.length;
    return {
      ok: true,
      selector,
      point,
      inputTextLength,
      before,
      after,
      changed,
      restored: before.ok,
    };
  } catch (error) {
    return { ok: false, selector, error: messageOf(error) };
  }
}

async function describePage(
  appId: string,
  runtime: RuntimePage | undefined,
): Promise<RuntimeSnapshot['webContents']> {
  const activeViewId = getAppViewManager()?.surfaces.active?.appId ?? null;
  if (!runtime || runtime.page.isDestroyed) return { available: false, activeViewId };
  const { page, view } = runtime;
  return {
    available: true,
    id: page.id,
    targetId: appId,
    url: page.url,
    title: page.title,
    isFocused: await runtimeEval(page, 'document.hasFocus()', 'read focus', 1_000).catch(
      () => false,
    ),
    isLoading: page.isLoading,
    activeViewId,
    bounds: view.bounds,
    viewBounds: view.bounds,
    focusedWindowId: getDesktop().focusedWindow?.id ?? null,
  };
}
