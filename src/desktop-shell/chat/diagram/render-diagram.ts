// Renders a diagram's source to sanitised SVG.
import DOMPurify from 'dompurify';
import type { RenderReply, RenderRequest } from './diagram.worker.ts';

const pending = new Map<string, PromiseWithResolvers<string>>();
let worker: Worker | undefined;
let renderCount = 0;

/** Cached, so that a diagram that scrolls back into view appears immediately. */
const svgCache = new Map<string, string>();
const keyOf = (code: string, isDark: boolean) => `${isDark}\n${code}`;
export const cachedSvg = (code: string, isDark: boolean) => svgCache.get(keyOf(code, isDark));

export async function renderDiagram(code: string, isDark: boolean): Promise<string> {
  // The id also prefixes the ids inside the SVG, so it must be unique.
  const id = `mmd-${++renderCount}`;
  const request = Promise.withResolvers<string>();
  pending.set(id, request);
  worker ??= startWorker();
  worker.postMessage({ id, code, isDark } satisfies RenderRequest);
  const svg = sanitizeSvg(await request.promise);
  svgCache.set(keyOf(code, isDark), svg);
  return svg;
}

function startWorker(): Worker {
  const started = new Worker(new URL('./diagram.worker.ts', import.meta.url), { type: 'module' });
  started.onmessage = ({ data }: MessageEvent<RenderReply>) => {
    const request = pending.get(data.id);
    pending.delete(data.id);
    if ('svg' in data) request?.resolve(data.svg);
    else request?.reject(new Error(data.error));
  };
  started.onerror = ({ message }) => {
    for (const request of pending.values()) {
      request.reject(new Error(message || 'The diagram renderer could not be loaded'));
    }
    pending.clear();
  };
  return started;
}

function sanitizeSvg(svg: string): string {
  return DOMPurify.sanitize(svg, {
    USE_PROFILES: { svg: true, svgFilters: true },
    ADD_TAGS: ['use'],
    ADD_ATTR: ['target', 'xlink:href'],
    FORBID_TAGS: ['foreignObject', 'script', 'iframe'],
    FORBID_ATTR: ['onerror', 'onload', 'onclick', 'onmouseover'],
  });
}
