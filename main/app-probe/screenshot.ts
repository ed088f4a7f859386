// A PNG of what an app shows. A capture can come back empty or as a thin strip; neither is a success.
import { setTimeout as sleep } from 'node:timers/promises';
import { withTimeout } from '@kivostrell/desktop-runtime/timeout';
import { messageOf } from '../../contracts/message-of.ts';
import { getAppViewManager } from '../app-views/current-manager.ts';
import { encodeScreenshot } from '../app-views/health/frames.ts';
import type { AppViewEntry } from '../app-views/view-entry.ts';
import { borrowActiveTab } from '../browser-host/entry.ts';
import { captureBrowserScreenshot } from '../page-debugger/screenshot.ts';

const MIN_PROBE_SCREENSHOT_SIZE = 64;
const limits = { maxWidth: 1_280, maxHeight: 960 };
const RECOVERY_PAUSE_MS = 300;
const CAPTURE_TIMEOUT_MS = 12_000;

export async function runScreenshot(entry: AppViewEntry): Promise<string> {
  const tab = borrowActiveTab(entry.appId);
  try {
    return await captureProbeScreenshot({ ...entry, page: tab?.page ?? entry.page });
  } catch (error) {
    throw new Error(`screenshot capture failed: ${messageOf(error)}`);
  } finally {
    tab?.release();
  }
}

async function captureProbeScreenshot({ appId, page }: AppViewEntry): Promise<string> {
  if (page.isDestroyed) throw new Error('the target page is destroyed');
  const capturePage = async () =>
    fitToLimits(
      await withTimeout(page.capture({ format: 'png' }), CAPTURE_TIMEOUT_MS, 'capture timed out'),
    );

  let reason: string;
  try {
    return await capturePage();
  } catch (error) {
    reason = messageOf(error);
  }
  if (reason.includes('empty image') && getAppViewManager()?.surfaces.nudge(appId)) {
    await sleep(RECOVERY_PAUSE_MS);
    try {
      return await capturePage();
    } catch (error) {
      console.warn(
        '[probe-provider] the capture after a surface recovery failed:',
        messageOf(error),
      );
    }
  }
  console.warn('[probe-provider] page capture failed, falling back to the debugger:', reason);
  try {
    const options = {
      timeoutMs: CAPTURE_TIMEOUT_MS,
      signal: AbortSignal.timeout(CAPTURE_TIMEOUT_MS),
    };
    const { dataBase64 } = await captureBrowserScreenshot(page, options);
    return await fitToLimits(Buffer.from(dataBase64, 'base64'));
  } catch (error) {
    throw new Error(
      `page capture failed (${reason}); CDP screenshot fallback failed (${messageOf(error)})`,
    );
  }
}

async function fitToLimits(bytes: Uint8Array): Promise<string> {
  if (bytes.length === 0) throw new Error('capture returned empty image');
  const png = Buffer.from(bytes);
  const [width, height] = [png.readUInt32BE(16), png.readUInt32BE(20)];
  if (Math.min(width, height) < MIN_PROBE_SCREENSHOT_SIZE) {
    throw new Error(`screenshot capture too small (${width}x${height})`);
  }
  const shell = getAppViewManager()?.parentWcSafe;
  if (!shell || (width <= limits.maxWidth && height <= limits.maxHeight))
    return png.toString('base64');
  return (await encodeScreenshot(shell, png, limits, 'image/png')).base64;
}
