// `__kivoPaintHeartbeat()` tells whether a page's DOM shows something that isn't black. With a
// black capture, that separates a broken compositor from a page that is black by design.
import { bridgeSource } from '@kivostrell/desktop-runtime';
import type { Bridge, BridgeWorld } from '@kivostrell/desktop-runtime/interface';

interface PaintHint {
  hasVisiblePaintHint: boolean;
  visibleTextLength: number;
  visibleElementCount: number;
}

/** The hint comes from the scan that the previous reading scheduled. */
export interface PaintHeartbeat extends PaintHint {
  /** Advances between two readings as long as the page produces frames. */
  count: number;
  lastPaintTs: number;
  bodyRect: { w: number; h: number };
  hidden: boolean;
  docVisibility: string;
}

export const paintHeartbeatBridge: Bridge = { source: bridgeSource(exposeHeartbeat, undefined) };

/** Runs in the page's bridge world, where the page cannot reach its counters. */
function exposeHeartbeat(bridge: BridgeWorld): void {
  const emptyHint = { hasVisiblePaintHint: false, visibleTextLength: 0, visibleElementCount: 0 };
  const scanIntervalMs = 200;
  const maxElements = 80;
  let hint: PaintHint = emptyHint;
  let count = 0;
  let lastPaintTs = Date.now();
  let isScanPending = false;
  let scannedAt = -Infinity;

  // One frame per reading: an endless frame loop would keep every idle app rendering.
  function countNextFrame(): void {
    requestAnimationFrame(() => {
      count++;
      lastPaintTs = Date.now();
    });
  }

  function isNonBlack(color: string): boolean {
    const text = color.trim().toLowerCase();
    const [, model, values = ''] = /^(rgb|oklch)a?\((.*)\)$/.exec(text) ?? [];
    const [first = 0, second = 0, third = 0, alpha = 1] = values
      .split(/[\s,/]+/)
      .map((value) => Number.parseFloat(value));
    if (model === 'rgb') return alpha > 0.05 && Math.max(first, second, third) > 24;
    if (model === 'oklch') return first > 0.12 || (first > 0.08 && second > 0.04);
    return !['', 'transparent', 'black', '#000', '#000000'].includes(text);
  }

  function isVisible(element: Element, style: CSSStyleDeclaration): boolean {
    const { width, height, left, top, right, bottom } = element.getBoundingClientRect();
    const isInWindow = right >= 0 && bottom >= 0 && left <= innerWidth && top <= innerHeight;
    const isShown = style.visibility !== 'hidden' && Number(style.opacity || 1) > 0.05;
    return width > 0 && height > 0 && isInWindow && isShown;
  }

  function scan(): PaintHint {
    const found = { ...emptyHint };
    const { body } = document;
    if (!body) return found;
    const walker = document.createTreeWalker(body, NodeFilter.SHOW_ELEMENT);
    let element: Element | null = body;
    for (let index = 0; element && index <= maxElements; index++) {
      const style = getComputedStyle(element);
      if (isVisible(element, style)) {
        const textLength = element.textContent.trim().length;
        found.visibleElementCount++;
        found.visibleTextLength += textLength;
        found.hasVisiblePaintHint =
          (textLength > 0 && isNonBlack(style.color)) || isNonBlack(style.backgroundColor);
        if (found.hasVisiblePaintHint) break;
      }
      element = walker.nextNode() as Element | null;
    }
    return found;
  }

  function scheduleScan(): void {
    if (isScanPending || performance.now() - scannedAt < scanIntervalMs) return;
    isScanPending = true;
    const run = () => {
      isScanPending = false;
      scannedAt = performance.now();
      hint = scan();
    };
    requestIdleCallback(run, { timeout: 300 });
  }

  countNextFrame();
  bridge.expose('__kivoPaintHeartbeat', (): PaintHeartbeat => {
    scheduleScan();
    countNextFrame();
    const { body, visibilityState } = document;
    const { width = 0, height = 0 } = body?.getBoundingClientRect() ?? {};
    const style = body && getComputedStyle(body);
    return {
      count,
      lastPaintTs,
      bodyRect: { w: Math.round(width), h: Math.round(height) },
      hidden: !style || style.visibility === 'hidden' || style.display === 'none',
      docVisibility: visibilityState,
      ...hint,
    };
  });
}
