// A view can go black while its page runs on. These checks notice that and nudge the surface; they
// only advise, and never start a recovery.
import { setTimeout as sleep } from 'node:timers/promises';
import type { PaintResult } from '../../../contracts/ipc/app-view.ts';
import { notifyCompanions, type ViewCompanion } from '../companion.ts';
import { logDiagnostic } from '../journal.ts';
import type { KivoAppViewManager } from '../manager.ts';
import { PROBE_TIMEOUT_MS, withTimeout } from '../timeouts.ts';
import type { AppViewEntry } from '../view-entry.ts';
import { isSparseBitmapBlack } from './black-frame.ts';
import { captureFrame, samplePixels } from './frames.ts';
import type { PaintHeartbeat } from './paint-heartbeat.ts';

/** `dom_visible`: the frame is black although the page has content. `black`: both are black. */
type PaintStatus = 'content' | 'dom_visible' | 'black' | 'capture_timeout';

const MONITOR_PERIOD_MS = 8_000;
const RETRY_MS = 150;
const NUDGE_INTERVAL_MS = 30_000;
/** The dark theme's page is pure black, so a single line of text has to count as content. */
const BLACK_FRAME = { sampleStridePixels: 1, minNonBlackSamples: 3, minNonBlackRatio: 0 };

export class PaintChecks {
  readonly #manager: KivoAppViewManager;
  readonly #nudgedAt = new WeakMap<AppViewEntry, number>();

  constructor(manager: KivoAppViewManager) {
    this.#manager = manager;
  }

  /** Checks the view periodically while it is in the main slot. */
  monitor(entry: AppViewEntry): ViewCompanion {
    const timer = setInterval(() => {
      const { surfaces, parentWindow } = this.#manager;
      const isSeen = surfaces.active === entry && !parentWindow.isMinimized;
      if (isSeen && !entry.page.isLoading) void this.#check(entry, 'paint-monitor');
    }, MONITOR_PERIOD_MS).unref();
    // After each load the first frame gets a whole period to settle.
    entry.wcSafe.on('loaded', () => timer.refresh());
    return { dispose: () => clearInterval(timer) };
  }

  async waitForVisiblePaint(appId: string, timeoutMs: number): Promise<PaintResult> {
    const deadline = performance.now() + timeoutMs;
    for (let attempts = 1; ; attempts++) {
      const entry = this.#manager.getViewEntry(appId);
      if (!entry) return { ok: false, status: 'no_view', attempts: attempts - 1 };
      const status = await this.#check(entry, 'explicit-wait-for-paint');
      if (status === 'content') return { ok: true, status, attempts };
      const isLate = performance.now() + RETRY_MS >= deadline;
      if (isLate) logDiagnostic('explicit_paint_failed', { appId, status, attempts });
      const isFinal = isLate || (status !== 'black' && this.#manager.isCurrent(entry));
      if (isFinal) return { ok: false, status: `${status}_advisory`, attempts };
      await sleep(RETRY_MS);
    }
  }

  async #check(entry: AppViewEntry, source: string): Promise<PaintStatus> {
    const { appId } = entry;
    let frame: Uint8Array;
    let pixels: Uint8Array;
    try {
      frame = await captureFrame(entry, 'paint check');
      pixels = await samplePixels(this.#manager.parentWcSafe, frame);
    } catch {
      logDiagnostic('paint_capture_timeout', { appId, source, action: 'advisory_no_recovery' });
      return 'capture_timeout';
    }
    if (!isSparseBitmapBlack(pixels, BLACK_FRAME)) {
      if (this.#manager.isCurrent(entry)) notifyCompanions(entry, (one) => one.onPainted?.(frame));
      return 'content';
    }
    if (!(await readHeartbeat(entry))?.hasVisiblePaintHint) return 'black';

    if (performance.now() - (this.#nudgedAt.get(entry) ?? -Infinity) >= NUDGE_INTERVAL_MS) {
      this.#nudgedAt.set(entry, performance.now());
      logDiagnostic('paint_black_frame_visible_content_nudge', { appId, source });
      this.#manager.surfaces.nudge(appId);
    }
    return 'dom_visible';
  }
}

function readHeartbeat({ page }: AppViewEntry): Promise<PaintHeartbeat | undefined> {
  const reading = page.run<PaintHeartbeat>('__kivoPaintHeartbeat()');
  return withTimeout(reading, PROBE_TIMEOUT_MS, 'heartbeat').catch(() => undefined);
}
