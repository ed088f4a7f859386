import type { Params } from './browser/protocol.ts';
import type { CaptureOptions, Rectangle } from './interface.ts';

type Send = (method: string, params?: Params) => Promise<Params>;

/** A image of a page with everything that lies on it. */
export async function capturePage(
  send: Send,
  { area, format = 'png', quality, maxWidth }: CaptureOptions = {},
): Promise<Uint8Array> {
  const clip = area || maxWidth ? await readClip(send, area, maxWidth) : undefined;
  // A page that does not draw never answers.
  const limit = new Promise<never>((_, reject) => {
    setTimeout(reject, 5000, new Error('CAPTURE_FAILED: the page does not draw')).unref();
  });
  const image = send('Page.captureScreenshot', { format, quality, clip });
  return Buffer.from((await Promise.race([image, limit])).data, 'base64');
}

/** The browser counts from the start of the document, in pixels that know no zoom. */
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
