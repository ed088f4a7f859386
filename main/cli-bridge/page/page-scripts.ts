// These functions run in the app's page, so each can use nothing from outside its body.
import type { InteractionPoint, ValueRead } from '../../../contracts/cli-bridge/runtime.ts';

export type FieldContent = { value: string } | { html: string };
export type PointQuery = { selector: string } | { textIncludes?: string; textMatches?: string };

/** The centre of the element or control that the query names, and what a click there would hit. */
export function findPoint(query: PointQuery): InteractionPoint | null {
  const element = 'selector' in query ? document.querySelector(query.selector) : findByText(query);
  if (!element) return null;
  // A user would scroll to a control that is out of view.
  element.scrollIntoView({ block: 'nearest', inline: 'nearest', behavior: 'instant' });
  const { left, top, width, height } = element.getBoundingClientRect();
  const x = Math.round(Math.max(0, Math.min(innerWidth - 1, left + width / 2)));
  const y = Math.round(Math.max(0, Math.min(innerHeight - 1, top + height / 2)));
  const hit = document.elementFromPoint(x, y);
  const nameOf = ({ id, localName }: Element) => (id ? `#${CSS.escape(id)}` : localName);
  const selector = 'selector' in query ? query.selector : nameOf(element);
  return { x, y, selector, topSelector: hit && nameOf(hit), targetHit: element.contains(hit) };

  function findByText({ textIncludes = '', textMatches = '' }) {
    let pattern = /(?:)/;
    try {
      pattern = new RegExp(textMatches, 'i');
    } catch {
      // An invalid pattern is ignored.
    }
    const controls = document.querySelectorAll<HTMLInputElement>(
      'button, [role="button"], input[type="button"], input[type="submit"], a, [tabindex]',
    );
    return [...controls].find((control) => {
      const { innerText, textContent, value, ariaLabel, title } = control;
      const text = String(innerText || textContent || value || ariaLabel || title || '').trim();
      return text !== '' && text.includes(textIncludes) && pattern.test(text) && isUsable(control);
    });
  }

  function isUsable(control: HTMLInputElement): boolean {
    const box = control.getBoundingClientRect();
    const { visibility, pointerEvents } = getComputedStyle(control);
    const isEnabled = !control.disabled && control.ariaDisabled !== 'true';
    const isShown =
      visibility !== 'hidden' && pointerEvents !== 'none' && box.width * box.height > 0;
    const isInView =
      box.right > 0 && box.bottom > 0 && box.left < innerWidth && box.top < innerHeight;
    return isEnabled && isShown && isInView;
  }
}

export function readValue(selector: string): ValueRead {
  const element = document.querySelector<HTMLInputElement>(selector);
  if (!element) return { ok: false, error: 'Element not found' };
  const value = typeof element.value === 'string' ? element.value : (element.textContent ?? '');
  return { ok: true, value };
}

export function readFacts(selector: string) {
  const element = document.querySelector<HTMLInputElement>(selector);
  if (!element) return { ok: false as const, error: 'Element not found' };
  const style = getComputedStyle(element);
  const properties = [
    'display',
    'visibility',
    'opacity',
    'pointerEvents',
    'color',
    'backgroundColor',
    'zIndex',
    'userSelect',
  ] as const;
  return {
    value: typeof element.value === 'string' ? element.value : null,
    text: (element.innerText || element.textContent || '').slice(0, 4000),
    html: element.outerHTML.slice(0, 2000),
    rect: element.getBoundingClientRect().toJSON() as object,
    active: document.activeElement === element,
    computed: Object.fromEntries(properties.map((name) => [name, style[name]])),
  };
}

export function selectContent(selector: string): void {
  const element = document.querySelector<HTMLInputElement>(selector);
  if (!element) return;
  element.focus();
  if (typeof element.select === 'function') element.select();
  else getSelection()?.selectAllChildren(element);
}

/** What a field holds, to give it back later. Rich text would lose its formatting as a plain value. */
export function readContent(selector: string): FieldContent | null {
  const element = document.querySelector<HTMLInputElement>(selector);
  if (!element) return null;
  return typeof element.value === 'string' ? { value: element.value } : { html: element.innerHTML };
}

export function writeContent(selector: string, content: FieldContent): void {
  const element = document.querySelector<HTMLInputElement>(selector);
  if (!element) throw new Error('Element not found');
  // Frameworks shadow `value` on the element and ignore events for a value that they saw being set.
  if ('value' in content) {
    Reflect.set(Object.getPrototypeOf(element), 'value', content.value, element);
  } else element.innerHTML = content.html;
  for (const type of ['input', 'change']) element.dispatchEvent(new Event(type, { bubbles: true }));
}

/** Sets a list, date, range or the like, which takes no typed text. False for any other control. */
export function chooseValue(selector: string, text: string): boolean {
  const control = document.querySelector<HTMLInputElement | HTMLSelectElement>(selector);
  const isChosen = /^(select-one|date|time|month|week|datetime-local|range|color)$/;
  if (!control || !isChosen.test(control.type)) return false;
  const options = 'options' in control ? [...control.options] : [];
  const wanted = options.find(({ label }) => label === text)?.value ?? text;
  const write = (value: string) =>
    Reflect.set(Object.getPrototypeOf(control), 'value', value, control);
  const before = control.value;
  write(wanted);
  // The browser may normalise a color or a time, but it clears a control that cannot hold the value.
  if (wanted && !control.value) {
    write(before);
    throw new Error(`A control of type ${control.type} cannot hold "${text}"`);
  }
  for (const type of ['input', 'change']) control.dispatchEvent(new Event(type, { bubbles: true }));
  return true;
}

export function findEditable(): string | null {
  // Clicking an input that takes no text would toggle or submit something.
  const takesNoText =
    /^(hidden|checkbox|radio|button|submit|reset|image|file|color|range|date|time|month|week|datetime-local)$/;
  const candidates = document.querySelectorAll<HTMLInputElement>(
    'input, textarea, [contenteditable]:not([contenteditable="false"]), [role="textbox"]',
  );
  const field = [...candidates].find((element) => {
    const { width, height } = element.getBoundingClientRect();
    const isShown = width * height > 0 && getComputedStyle(element).visibility !== 'hidden';
    return isShown && !element.disabled && !element.readOnly && !takesNoText.test(element.type);
  });
  if (!field) return null;
  if (field.id) return `#${CSS.escape(field.id)}`;
  const short = field.localName + (field.name ? `[name="${CSS.escape(field.name)}"]` : '');
  if (document.querySelector(short) === field) return short;
  const levels: string[] = [];
  for (let node: Element = field; node.parentElement; node = node.parentElement) {
    levels.unshift(`:nth-child(${[...node.parentElement.children].indexOf(node) + 1})`);
  }
  return [':root', ...levels].join(' > ');
}

export function readViewport() {
  const maxScrollY = Math.max(0, document.documentElement.scrollHeight - innerHeight);
  return { width: innerWidth, height: innerHeight, position: { scrollX, scrollY, maxScrollY } };
}
