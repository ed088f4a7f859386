// Screenshots leave the desktop only where the user has switched a capture method on.
import type { Page } from '@kivostrell/desktop-runtime/interface';
import type { Screenshot } from '../../../contracts/cli-bridge/runtime.ts';
import { messageOf } from '../../../contracts/message-of.ts';
import { enqueueRuntimeEvidence } from './evidence-queue.ts';
import { PageOperations } from './page-operations.ts';

const CAPTURE_TIMEOUT_MS = 2_000;
const DISABLED = 'remote debugging-protocol screenshots are disabled inside the main process';

export async function captureRuntimeScreenshot(page: Page): Promise<Screenshot> {
  const isRemoteOn = process.env.KIVOSTRELL_REMOTE_CDP_RUNTIME_SCREENSHOT === '1';
  const remote = isRemoteOn ? await capture(page, 'remote-cdp', captureByDebugger) : undefined;
  if (remote?.ok) return remote;
  if (process.env.KIVOSTRELL_NATIVE_RUNTIME_SCREENSHOT !== '1') {
    return { ok: false, error: remote?.error ?? DISABLED, bytes: 0, source: 'disabled' };
  }

  const viewport = await new PageOperations(page).readViewport().catch(() => null);
  if (!viewport?.width || !viewport.height) {
    const error = 'the viewport is 0x0: the page is loaded but not visible';
    return { ok: false, error, bytes: 0, viewport };
  }
  const native = await capture(page, 'native', () => page.capture({ format: 'png' }));
  return native.ok ? native : capture(page, 'debugger', captureByDebugger);
}

async function capture(
  page: Page,
  source: string,
  method: (page: Page) => Promise<Uint8Array>,
): Promise<Screenshot> {
  try {
    const label = `${source} screenshot`;
    const png = Buffer.from(
      await enqueueRuntimeEvidence(page, label, CAPTURE_TIMEOUT_MS, () => method(page)),
    );
    if (png.length === 0) throw new Error('screenshot capture returned empty image');
    const size = { width: png.readUInt32BE(16), height: png.readUInt32BE(20) };
    return { ok: true, base64: png.toString('base64'), ...size, bytes: png.length, source };
  } catch (error) {
    return { ok: false, error: messageOf(error), bytes: 0, source };
  }
}

async function captureByDebugger(page: Page): Promise<Uint8Array> {
  const isBorrowed = page.debugger.isAttached;
  if (!isBorrowed) await page.debugger.attach();
  try {
    const { data } = await page.debugger.send<{ data: string }>('Page.captureScreenshot');
    return Buffer.from(data, 'base64');
  } finally {
    if (!isBorrowed) await page.debugger.detach();
  }
}
