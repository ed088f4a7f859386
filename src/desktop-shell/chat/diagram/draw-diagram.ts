// From a diagram's text to a picture that is safe to put into the page.
import DOMPurify from 'dompurify';
import type { DrawReply, DrawRequest } from './diagram.worker.ts';

const waiting = new Map<string, PromiseWithResolvers<string>>();
let worker: Worker | undefined;
let drawCount = 0;

/** A diagram that scrolls back into view stands there at once. */
const drawings = new Map<string, string>();
const keyOf = (code: string, isDark: boolean) => `${isDark}\n${code}`;
export const knownDrawing = (code: string, isDark: boolean) => drawings.get(keyOf(code, isDark));

export async function drawDiagram(code: string, isDark: boolean): Promise<string> {
  // The name also marks the parts inside the picture, so no two pictures may share one.
  const id = `mmd-${++drawCount}`;
  const drawn = Promise.withResolvers<string>();
  waiting.set(id, drawn);
  worker ??= startWorker();
  worker.postMessage({ id, code, isDark } satisfies DrawRequest);
  const drawing = sanitizeSvg(await drawn.promise);
  drawings.set(keyOf(code, isDark), drawing);
  return drawing;
}

function startWorker(): Worker {
  const started = new Worker(new URL('./diagram.worker.ts', import.meta.url), { type: 'module' });
  started.onmessage = ({ data }: MessageEvent<DrawReply>) => {
    const drawn = waiting.get(data.id);
    waiting.delete(data.id);
    if ('svg' in data) drawn?.resolve(data.svg);
    else drawn?.reject(new Error(data.error));
  };
  started.onerror = ({ message }) => {
    for (const drawn of waiting.values()) {
      drawn.reject(new Error(message || 'The diagram renderer could not be loaded'));
    }
    waiting.clear();
  };
  return started;
}

export function sanitizeSvg(svg: string): string {
  return DOMPurify.sanitize(svg, {
    USE_PROFILES: { svg: true, svgFilters: true },
    ADD_TAGS: ['use'],
    ADD_ATTR: ['target', 'xlink:href'],
    FORBID_TAGS: ['foreignObject', 'script', 'iframe'],
    FORBID_ATTR: ['onerror', 'onload', 'onclick', 'onmouseover'],
  });
}
