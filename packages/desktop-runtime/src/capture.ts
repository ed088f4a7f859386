import type { Params } from './browser/protocol.ts';
import type { CaptureOptions } from './interface.ts';

type Send = (method: string, params?: Params) => Promise<Params>;

/** A picture of a page with everything that lies on it. */
export async function capturePage(
  send: Send,
  { area, format = 'png', quality, maxWidth }: CaptureOptions = {},
): Promise<Uint8Array> {
  let clip: Params | undefined;
  if (area || maxWidth) {
    const whole = area ?? (await readSize(send));
    const scale = Math.min(1, (maxWidth ?? whole.width) / whole.width);
    clip = { x: whole.x, y: whole.y, width: whole.width, height: whole.height, scale };
  }
  // A page that does not draw never answers.
  const limit = new Promise<never>((_, reject) => {
    setTimeout(reject, 5000, new Error('CAPTURE_FAILED: the page does not draw')).unref();
  });
  const picture = send('Page.captureScreenshot', { format, quality, clip });
  return Buffer.from((await Promise.race([picture, limit])).data, 'base64');
}

async function readSize(send: Send) {
  const { cssVisualViewport: view } = await send('Page.getLayoutMetrics');
  return { x: view.pageX, y: view.pageY, width: view.clientWidth, height: view.clientHeight };
}
