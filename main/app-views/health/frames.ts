// Captures views at full size and lets the shell page scale them: a scaled capture would briefly
// resize the app's page, and the main process has no image decoder.
/// <reference lib="esnext.typedarrays" />
import { callSource } from '@kivostrell/desktop-runtime';
import type {
  AppViewScreenshot,
  AppViewScreenshotOptions,
} from '../../../contracts/ipc/app-view.ts';
import type { GuardedPage } from '../guarded-page.ts';
import { PROBE_TIMEOUT_MS, withTimeout } from '../timeouts.ts';
import type { AppViewEntry } from '../view-entry.ts';

const SAMPLE_SIZE = 64;
const DEFAULT_QUALITY = 60;

/** A JPEG of the view, also of a hidden one. `label` names the capture in its timeout error. */
export async function captureFrame({ view, page }: AppViewEntry, label: string) {
  const release = view.park();
  try {
    const capture = page.capture({ format: 'jpeg', quality: 90 });
    return await withTimeout(capture, PROBE_TIMEOUT_MS, label);
  } finally {
    release();
  }
}

/** The frame as 64 × 64 RGBA pixels. */
export async function samplePixels(shell: GuardedPage, frame: Uint8Array): Promise<Uint8Array> {
  const script = callSource(readPixelsInPage, toBase64(frame), SAMPLE_SIZE);
  return Buffer.from(await runInShell<string>(shell, script), 'base64');
}

/** Scales the frame down to fit the limits, never up. */
export function encodeScreenshot(
  shell: GuardedPage,
  frame: Uint8Array,
  { maxWidth, maxHeight, quality }: AppViewScreenshotOptions,
  type: 'image/jpeg' | 'image/png' = 'image/jpeg',
): Promise<AppViewScreenshot> {
  const options = { maxWidth, maxHeight, quality: quality || DEFAULT_QUALITY };
  const script = callSource(encodeInWorker, toBase64(frame), options, type);
  return runInShell(shell, callSource(runInWorker, script));
}

async function runInShell<T>(shell: GuardedPage, script: string): Promise<T> {
  const result = await withTimeout(shell.run<T>(script), PROBE_TIMEOUT_MS, 'image scaling');
  if (result === undefined) throw new Error('SHELL_GONE: the shell page is gone');
  return result;
}

const toBase64 = (bytes: Uint8Array) => Buffer.from(bytes).toString('base64');

/** The page's own thread would encode the image only once it is idle. */
async function runInWorker(script: string): Promise<unknown> {
  const source = `${script}.then(postMessage, (error) => setTimeout(() => { throw error; }))`;
  const url = URL.createObjectURL(new Blob([source]));
  const worker = new Worker(url);
  try {
    return await new Promise((resolve, reject) => {
      worker.onmessage = ({ data }) => resolve(data);
      worker.onerror = ({ message }) => reject(new Error(message));
    });
  } finally {
    worker.terminate();
    URL.revokeObjectURL(url);
  }
}

async function readPixelsInPage(base64: string, size: number): Promise<string> {
  const image = await createImageBitmap(new Blob([Uint8Array.fromBase64(base64)]), {
    resizeWidth: size,
    resizeHeight: size,
    resizeQuality: 'medium',
  });
  const context = new OffscreenCanvas(size, size).getContext('2d', { willReadFrequently: true });
  context?.drawImage(image, 0, 0);
  image.close();
  return new Uint8Array(context?.getImageData(0, 0, size, size).data ?? []).toBase64();
}

async function encodeInWorker(
  base64: string,
  options: Required<AppViewScreenshotOptions>,
  type: string,
) {
  const image = await createImageBitmap(new Blob([Uint8Array.fromBase64(base64)]));
  const scale = Math.min(1, options.maxWidth / image.width, options.maxHeight / image.height) || 1;
  const width = Math.max(1, Math.round(image.width * scale));
  const height = Math.max(1, Math.round(image.height * scale));
  const canvas = new OffscreenCanvas(width, height);
  const context = canvas.getContext('2d') as OffscreenCanvasRenderingContext2D;
  context.imageSmoothingQuality = 'high';
  context.drawImage(image, 0, 0, width, height);
  image.close();
  const encoded = await canvas.convertToBlob({ type, quality: options.quality / 100 });
  return { base64: (await encoded.bytes()).toBase64(), width, height };
}
