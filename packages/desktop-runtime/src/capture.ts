import type { Params } from './browser/protocol.ts';
import type { CaptureOptions, Rectangle } from './interface.ts';
import { withTimeout } from './timeout.ts';

type Send = (method: string, params?: Params) => Promise<Params>;

/** Takes a screenshot of a page, including embedded views. */
export async function capturePage(
  send: Send,
  { area, format = 'png', quality, maxWidth }: CaptureOptions = {},
): Promise<Uint8Array> {
  const clip = area || maxWidth ? await readClip(send, area, maxWidth) : undefined;
  const screenshot = send('Page.captureScreenshot', { format, quality, clip });
  // A page that does not render never answers.
  const { data } = await withTimeout(screenshot, 5000, 'CAPTURE_FAILED: the page does not render');
  return Buffer.from(data, 'base64');
}

/** The protocol's clip is relative to the document, in unzoomed pixels. */
async function readClip(send: Send, area?: Rectangle, maxWidth = Number.POSITIVE_INFINITY) {
  const { cssVisualViewport: seen } = await send('Page.getLayoutMetrics');
  const { zoom = 1, pageX, pageY } = seen;
  const { x, y, width, height } = area ?? {
    x: 0,
    y: 0,
    width: seen.clientWidth,
    height: seen.clientHeight,
  };
  return {
    x: (pageX + x) * zoom,
    y: (pageY + y) * zoom,
    width: width * zoom,
    height: height * zoom,
    scale: Math.min(1, maxWidth / (width * zoom)),
  };
}
