import type { Page } from '@kivostrell/desktop-runtime/interface';
import { untilAborted } from './abort.ts';
import { type CdpSessionOptions, isTimeoutOrAbort, withCdpSession } from './cdp-session.ts';

const DEFAULT_JPEG_QUALITY = 80;

interface ScreenshotOptions extends CdpSessionOptions {
  format?: 'png' | 'jpeg';
  quality?: number;
}

interface Screenshot {
  mimeType: 'image/png' | 'image/jpeg';
  dataBase64: string;
}

/** Captures the viewport; park a hidden view first. If that fails, the debugger delivers a PNG. */
export async function captureBrowserScreenshot(
  page: Page,
  { format = 'png', quality = DEFAULT_JPEG_QUALITY, ...options }: ScreenshotOptions = {},
): Promise<Screenshot> {
  const encoding =
    format === 'jpeg'
      ? { format, quality: Math.round(Math.max(1, Math.min(quality, 100))) }
      : { format };
  const image = await untilAborted(
    page.capture(encoding).catch(() => undefined),
    options.signal,
  );
  if (image?.length)
    return { mimeType: `image/${format}`, dataBase64: Buffer.from(image).toString('base64') };

  return withCdpSession(page, options, async (session) => {
    const capture = (fromSurface: boolean) =>
      session.send<{ data: string }>('Page.captureScreenshot', {
        format: 'png',
        fromSurface,
        captureBeyondViewport: false,
      });
    const { data } = await capture(true).catch((error) => {
      if (isTimeoutOrAbort(error)) throw error;
      return capture(false);
    });
    return { mimeType: 'image/png', dataBase64: data };
  });
}
