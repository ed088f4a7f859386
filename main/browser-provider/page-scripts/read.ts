// Functions that run in web pages and read them.
import type { ElementFacts, Refs } from './refs.ts';

export interface SnapshotNode extends ElementFacts {
  ref: string;
  interactive: boolean;
  inputType?: string;
}

export function snapshotPage(refs: Refs, maxNodes: number) {
  const candidates = refs.collect(maxNodes + 1);
  const nodes = candidates.slice(0, maxNodes).map(
    (element, index): SnapshotNode => ({
      ref: `ref_${index + 1}`,
      ...refs.factsOf(element),
      interactive: refs.isInteractive(element),
      inputType: element instanceof HTMLInputElement ? element.type : undefined,
    }),
  );
  const page = {
    url: location.href,
    title: document.title,
    loadedAt: performance.timeOrigin,
  };
  // One string crosses the protocol several times faster than a tree of objects.
  return JSON.stringify({ ...page, nodes, truncated: candidates.length > maxNodes });
}

export function readContent(selector: string, asHtml: boolean): string {
  const element = document.querySelector<HTMLElement>(selector);
  return (asHtml ? element?.innerHTML : (element?.innerText ?? element?.textContent)) ?? '';
}

export async function evaluateCode(code: string): Promise<string> {
  // biome-ignore lint/security/noGlobalEval: running the agent's code is the purpose
  const value = await globalThis.eval(code);
  if (typeof value === 'string') return value;
  try {
    return JSON.stringify(value) ?? String(value);
  } catch {
    return String(value);
  }
}

interface Condition {
  selector?: string;
  hidden?: boolean;
  text?: string;
  expression?: string;
}

export async function testCondition({ selector, hidden, text, expression = '' }: Condition) {
  if (selector) return (document.querySelector(selector) === null) === Boolean(hidden);
  if (text) return document.body?.textContent.includes(text) ?? false;
  // biome-ignore lint/security/noGlobalEval: running the agent's code is the purpose
  return Boolean(await globalThis.eval(expression));
}

export function listImages() {
  return [...document.images]
    .map((image) => ({
      src: image.currentSrc || image.getAttribute('src') || '',
      alt: image.alt,
      width: image.naturalWidth || image.width,
      height: image.naturalHeight || image.height,
    }))
    .filter(({ src }) => src && !src.startsWith('data:'))
    .slice(0, 100);
}

/** Scrolls the element into view, and returns the part of the viewport that it covers. */
export function measureElement(selector: string) {
  const element = document.querySelector(selector);
  if (!element) return undefined;
  element.scrollIntoView({ block: 'center', inline: 'center', behavior: 'instant' });
  const { left, top, right, bottom } = element.getBoundingClientRect();
  const [x, y] = [Math.max(0, Math.floor(left)), Math.max(0, Math.floor(top))];
  const width = Math.ceil(Math.min(right, innerWidth)) - x;
  return { x, y, width, height: Math.ceil(Math.min(bottom, innerHeight)) - y };
}

/** The first call starts recording, for as long as the document lives. */
export function readConsole(level: string, clear: boolean) {
  type Entry = { level: string; message: string; ts: number };
  const scope = window as { __kivostrell_visible_console?: Entry[] };
  const entries = scope.__kivostrell_visible_console ?? [];
  const add = (level: string, message: string) => {
    if (entries.push({ level, message, ts: Date.now() }) > 300) entries.shift();
  };
  const format = (value: unknown) => {
    try {
      const isData = typeof value === 'object' && !(value instanceof Error);
      return isData ? JSON.stringify(value) : String(value);
    } catch {
      return Object.prototype.toString.call(value);
    }
  };
  if (!scope.__kivostrell_visible_console) {
    scope.__kivostrell_visible_console = entries;
    for (const name of ['log', 'warn', 'error', 'info', 'debug'] as const) {
      const original = console[name];
      console[name] = (...values) => {
        add(name, values.map(format).join(' '));
        original.apply(console, values);
      };
    }
    addEventListener('error', (event) => add('error', event.message || 'Script error'));
  }
  const taken = entries.filter((entry) => level === 'all' || entry.level === level).slice(-100);
  if (clear) entries.length = 0;
  return taken;
}
