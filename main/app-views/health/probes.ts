// How the shell and the agent's tools look into a view.
import { setTimeout as sleep } from 'node:timers/promises';
import type { RunOptions } from '@kivostrell/desktop-runtime/interface';
import { withTimeout as rejectAfter } from '@kivostrell/desktop-runtime/timeout';
import type {
  AppViewScreenshot,
  AppViewScreenshotOptions,
  LaunchProbeResult,
} from '../../../contracts/ipc/app-view.ts';
import { messageOf } from '../../../contracts/message-of.ts';
import { runOffline } from '../../app-content/offline-page.ts';
import { appendSandboxRuntimeTrace } from '../../logs/sandbox-trace.ts';
import { readKeptState } from '../loading/kept-state.ts';
import type { KivoAppViewManager } from '../manager.ts';
import { PROBE_TIMEOUT_MS, withTimeout } from '../timeouts.ts';
import type { AppViewEntry } from '../view-entry.ts';
import { captureFrame, encodeScreenshot } from './frames.ts';

const NUDGE_SETTLE_MS = 300;
/** Catches the errors that a page throws right after it has started. */
const LAUNCH_SETTLE_MS = 500;
const MAX_MESSAGE_LENGTH = 500;
const notLaunched = { launched: false, domReady: false, bridgeConnected: false };

export async function evaluateInView(
  { appId, page, wcSafe }: AppViewEntry,
  script: string,
  { isOffline = false } = {},
): Promise<unknown> {
  try {
    const run = (options?: RunOptions) => wcSafe.run(script, options);
    const value = isOffline ? runOffline(appId, page, run) : run();
    return await withTimeout(value, PROBE_TIMEOUT_MS, 'app-view eval');
  } catch (error) {
    throw new Error(`eval failed: ${messageOf(error)}`);
  }
}

export async function takeScreenshot(
  manager: KivoAppViewManager,
  entry: AppViewEntry,
  options: AppViewScreenshotOptions,
): Promise<AppViewScreenshot> {
  try {
    let frame = await captureFrame(entry, 'app-view screenshot');
    if (frame.length === 0 && manager.surfaces.nudge(entry.appId)) {
      await sleep(NUDGE_SETTLE_MS);
      frame = await captureFrame(entry, 'app-view screenshot retry');
    }
    if (frame.length === 0) throw new Error('capture returned empty image');
    return await encodeScreenshot(manager.parentWcSafe, frame, options);
  } catch (error) {
    throw new Error(`screenshot failed: ${messageOf(error)}`);
  }
}

/** Reloads the page and reports how it starts. Never throws. */
export async function probeLaunch(
  entry: AppViewEntry | undefined,
  timeoutMs: number,
): Promise<LaunchProbeResult> {
  if (!entry) return { ...notLaunched, errors: ['App view not found'], loadTimeMs: 0 };
  const startedAt = Date.now();
  const errors: string[] = [];
  const stopListening = entry.wcSafe.on('console', ({ level, text }) => {
    if (level !== 'warn' && level !== 'error') return;
    errors.push(`[${level.toUpperCase()}] ${text.slice(0, MAX_MESSAGE_LENGTH)}`);
  });
  let outcome = notLaunched;
  try {
    await reloadUntilDomReady(entry, timeoutMs);
    await sleep(LAUNCH_SETTLE_MS);
    const hasBridge = evaluateInView(entry, `typeof window.kivostrell?.invoke === 'function'`);
    const bridgeConnected = (await hasBridge.catch(() => false)) === true;
    outcome = { launched: true, domReady: true, bridgeConnected };
  } catch (error) {
    errors.push(messageOf(error));
  }
  stopListening();
  const result = { ...outcome, errors, loadTimeMs: Date.now() - startedAt };
  const status = errors.length > 0 ? 'error' : 'ok';
  appendSandboxRuntimeTrace(entry.appId, 'runtime_visual', 'launch-probe', status, result);
  return result;
}

async function reloadUntilDomReady(entry: AppViewEntry, timeoutMs: number) {
  const { page, wcSafe } = entry;
  // The user may be typing into it.
  await page.holdKeys();
  const kept = await readKeptState(entry);
  if (kept) page.restoreState(kept.page);
  const { promise, resolve, reject } = Promise.withResolvers<undefined>();
  const stopListening = wcSafe.on('dom-ready', resolve);
  page.reload().catch(reject);
  await rejectAfter(promise, timeoutMs, 'TIMEOUT').finally(stopListening);
}
