// These functions run in the app's page, so each can use nothing from outside its body.
import type {
  ProbeInteractionStep,
  ProbeQueryResult,
  ProbeSnapshot,
  ProbeStepResult,
} from '../../contracts/probe/provider.ts';

/** Uses DOM events, which leave the keyboard focus with the user. */
export function performStep(step: ProbeInteractionStep): ProbeStepResult {
  const element = step.selector ? document.querySelector<HTMLElement>(step.selector) : undefined;
  if (element === null) return { success: false, error: 'Element not found' };
  if (step.type === 'scroll' || !element) {
    const [left, top] = [step.deltaX ?? step.delta_x ?? 0, step.deltaY ?? step.delta_y ?? 600];
    (element ?? window).scrollBy({ left, top, behavior: 'instant' });
    const height = Math.max(
      document.documentElement.scrollHeight,
      document.body?.scrollHeight ?? 0,
    );
    return { success: true, scrollX, scrollY, maxScrollY: Math.max(0, height - innerHeight) };
  }
  switch (step.type) {
    case 'click':
      // SVG elements have no `click`.
      if (element.click) element.click();
      else element.dispatchEvent(new MouseEvent('click', { bubbles: true }));
      return { success: true };
    case 'input':
      // Frameworks shadow `value` on the element and ignore events for a value that they saw being set.
      Reflect.set(Object.getPrototypeOf(element), 'value', step.value ?? '', element);
      for (const type of ['input', 'change'])
        element.dispatchEvent(new Event(type, { bubbles: true }));
      return { success: true };
    case 'readText':
      return { success: true, value: element.textContent.slice(0, 2000) };
    default:
      return { success: false, error: 'Unknown type' };
  }
}

export function querySelectors(selectors: string[], includeHtml: boolean): ProbeQueryResult[] {
  const find = (selector: string) => {
    try {
      return document.querySelector(selector);
    } catch {
      return null;
    }
  };
  return selectors.map((selector) => {
    const element = find(selector);
    if (!element) return { selector, found: false };
    const html = includeHtml ? { html: element.outerHTML.slice(0, 5000) } : {};
    return { selector, found: true, text: element.textContent.slice(0, 2000), ...html };
  });
}

export function readLocalStorage(maxKeys?: number, maxChars?: number): [string, string][] {
  return Object.keys(localStorage)
    .slice(0, maxKeys)
    .map((key) => [key, (localStorage.getItem(key) ?? '').slice(0, maxChars)]);
}

/** Leaves a function under the given global name that ends the capture and returns its entries. */
export function captureConsole(name: string): void {
  const entries: NonNullable<ProbeSnapshot['errors']> = [];
  const originals = { error: console.error, warn: console.warn };
  const format = (value: unknown) => {
    try {
      return typeof value === 'string' || value instanceof Error
        ? String(value)
        : JSON.stringify(value);
    } catch {
      return String(value);
    }
  };
  const record = (level: 'error' | 'warn', args: unknown[]) => {
    if (entries.length < 50)
      entries.push({ level, message: args.map(format).join(' ').slice(0, 500) });
  };
  for (const level of ['error', 'warn'] as const) {
    console[level] = (...args) => {
      record(level, args);
      originals[level].apply(console, args);
    };
  }
  // The browser prints these to the console without calling it.
  const listening = new AbortController();
  const { signal } = listening;
  addEventListener('error', ({ message }) => record('error', [message]), { signal });
  addEventListener('unhandledrejection', ({ reason }) => record('error', [reason]), { signal });
  Reflect.set(window, name, () => {
    Object.assign(console, originals);
    listening.abort();
    Reflect.deleteProperty(window, name);
    return entries;
  });
}
