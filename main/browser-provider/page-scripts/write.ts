// Functions that run in web pages and change them. They use DOM events: real input would need the
// window's keyboard focus, and take it from a user who is typing in the chat.
import type { ScrollRequest } from '@kivostrell/kivoagent';
import type { Press, Presses } from './press.ts';
import type { Refs, RefTarget, Refusal } from './refs.ts';

interface Locator {
  target?: RefTarget;
  selector?: string;
  text?: string;
}

export type WriteResult = Refusal | { ok: true; [fact: string]: unknown };

/** Runs an action, and adds what it changed within `observeMs`. */
export async function observeEffects(act: () => WriteResult, observeMs: number) {
  const readState = () => [location.href, document.activeElement, String(getSelection())];
  const before = readState();
  let domMutated = false;
  let hasInput = false;
  const noteInput = () => {
    hasInput = true;
  };
  const observer = new MutationObserver(() => {
    domMutated = true;
  });
  const everything = { childList: true, subtree: true, attributes: true, characterData: true };
  observer.observe(document.documentElement, everything);
  let isLeaving: true | undefined;
  const noteLeaving = () => {
    isLeaving = true;
  };
  addEventListener('beforeunload', noteLeaving);
  // A field's value is no part of the document.
  addEventListener('input', noteInput, true);
  try {
    const result = act();
    if (!result.ok) return result;
    await new Promise((resolve) => setTimeout(resolve, observeMs));
    const [urlChanged, focusChanged, selectionChanged] = readState().map(
      (value, index) => value !== before[index],
    );
    const changes = { urlChanged, domMutated, focusChanged, selectionChanged };
    const noObservableChange = !hasInput && !Object.values(changes).includes(true);
    return { ...result, isLeaving, effects: { ...changes, noObservableChange } };
  } finally {
    observer.disconnect();
    removeEventListener('beforeunload', noteLeaving);
    removeEventListener('input', noteInput, true);
  }
}

export type Found = Refusal | { ok: true; press: Press; [fact: string]: unknown };

/** Holds the element for `clickHeld`. */
export function findClickable(
  refs: Refs,
  presses: Presses,
  { target, selector, text }: Locator,
): Found {
  const roles = /^(button|link|menuitem|option|row|gridcell|listitem|tab|checkbox|radio|switch)$/i;
  const isVisible = (element: Element) => {
    const { width, height } = element.getBoundingClientRect();
    return width > 0 && height > 0 && element.checkVisibility({ visibilityProperty: true });
  };
  const isInteractive = (element: Element) =>
    refs.isInteractive(element) ||
    element.matches('label, summary') ||
    roles.test(element.getAttribute('role') ?? '') ||
    getComputedStyle(element).cursor === 'pointer';

  function clickableAncestorFor(start: Element): Element | undefined {
    if (start.closest(':disabled:not(fieldset), [aria-disabled="true"]')) return undefined;
    let element: Element | null = start;
    for (let depth = 0; depth < 9 && element && !element.matches('body, html'); depth++) {
      if (isVisible(element) && isInteractive(element)) return element;
      element = element.parentElement;
    }
    return undefined;
  }

  function findByText(): Element | undefined {
    const labelOf = (element: HTMLElement) =>
      (element.innerText || element.textContent || element.ariaLabel || element.title || '').trim();
    const notable = 'a,button,input,textarea,select,[role],[onclick],[tabindex],li,tr,div,span';
    const matches = [...document.querySelectorAll<HTMLElement>(notable)].filter(
      (element) => labelOf(element) === text && isVisible(element),
    );
    // A wrapper has the same text as the link inside it.
    return matches.find(clickableAncestorFor) ?? matches[0];
  }

  const found = target
    ? refs.find(target)
    : (selector && document.querySelector(selector)) || (text && findByText());
  if (!found) return { ok: false, errorCode: 'ELEMENT_NOT_FOUND', message: 'element not found' };
  if (!(found instanceof Element)) return found;
  const ref = target?.ref;
  const locatorStrategy = ref ? 'snapshot_ref' : 'selector_or_text';
  const element = clickableAncestorFor(found);
  if (!element) {
    const [message, reason] = ref
      ? [`ref ${ref} is not interactive`, 'MATCHED_BUT_NOT_INTERACTIVE']
      : ['element matched but no clickable ancestor was found', 'CLICKABLE_ANCESTOR_NOT_FOUND'];
    const candidates = [{ ...refs.factsOf(found), visible: isVisible(found) }];
    const details = { reason, locatorStrategy, candidateCount: 1, candidates };
    return { ok: false, errorCode: 'ELEMENT_NOT_INTERACTIVE', message, ref, details };
  }
  presses.hold(element);
  const candidateCount = element === found ? 1 : 2;
  const details = { locatorStrategy, finalMethod: 'synthetic_mouse_event', candidateCount };
  const press = presses.describe(element);
  return { ok: true, press, action: 'click', ref, tagName: element.localName, details };
}

export function clickHeld(
  presses: Presses,
  { doubleClick }: { doubleClick?: boolean },
): WriteResult {
  const element = presses.held();
  if (!element) return { ok: false, errorCode: 'ELEMENT_NOT_FOUND', message: 'element not found' };
  element.scrollIntoView({ block: 'center', inline: 'center', behavior: 'instant' });
  const { x, y, width, height } = element.getBoundingClientRect();
  const [clientX, clientY] = [Math.round(x + width / 2), Math.round(y + height / 2)];
  const hit = document.elementFromPoint(clientX, clientY);
  // The middle of a wrapped link belongs to its paragraph, and a locked page hits only its root.
  const receiver = hit && !hit.contains(element) ? hit : element;
  const fire = (type: string) => {
    const Kind = type.startsWith('pointer') ? PointerEvent : MouseEvent;
    const init = {
      ...{ bubbles: true, cancelable: true, composed: true, view: window, clientX, clientY },
      ...{ pointerId: 1, pointerType: 'mouse', isPrimary: true },
      buttons: type.endsWith('down') ? 1 : 0,
      detail: type === 'dblclick' ? 2 : 1,
    };
    receiver.dispatchEvent(new Kind(type, init));
  };
  for (let count = doubleClick ? 2 : 1; count > 0; count--) {
    ['pointerover', 'mouseover', 'pointermove', 'mousemove'].forEach(fire);
    ['pointerdown', 'mousedown'].forEach(fire);
    if (element instanceof HTMLElement) element.focus({ preventScroll: true });
    ['pointerup', 'mouseup', 'click'].forEach(fire);
  }
  if (doubleClick) fire('dblclick');
  presses.noteEntered(element);
  return { ok: true };
}

/** What Enter would send from a field that is about to be filled. */
export function describeField(
  refs: Refs,
  presses: Presses,
  { target, selector = '' }: Locator,
): Press | undefined {
  const element = target ? refs.find(target) : document.querySelector(selector);
  return element instanceof Element ? presses.describeEnter(element) : undefined;
}

export const describePoint = (presses: Presses, x: number, y: number): Press =>
  presses.describe(document.elementFromPoint(x, y) ?? document.body);

/** What a key does where the focus is. `isTyped` if it is a character. */
export function describeFocus(presses: Presses, key: string, isTyped: boolean): Press {
  const element = presses.focused();
  if (key === 'Enter' || key === ' ') return presses.describeEnter(element);
  const isText = element.matches(':read-write');
  if (isText && isTyped) presses.noteEntered(element);
  const moves = /^(Arrow|Page|Home|End|Tab|Escape)/.test(key);
  return { ...presses.describe(element), label: key, kind: isText || moves ? 'open' : 'act' };
}

export function fillElement(
  refs: Refs,
  presses: Presses,
  request: Locator & { value: string; clear?: boolean; pressEnter?: boolean },
): WriteResult {
  const { target, selector = '', value, clear = true, pressEnter } = request;
  const element = target ? refs.find(target) : document.querySelector(selector);
  if (!element) return { ok: false, errorCode: 'ELEMENT_NOT_FOUND', message: 'selector not found' };
  if (!(element instanceof Element)) return element;
  const isField = element instanceof HTMLInputElement || element instanceof HTMLTextAreaElement;
  if (
    !(element instanceof HTMLElement) ||
    !element.matches(':read-write, [type=range], [type=color]')
  ) {
    const message = `${target ? `ref ${target.ref}` : 'selector'} is not writable`;
    return { ok: false, errorCode: 'ELEMENT_NOT_INTERACTIVE', message };
  }
  element.scrollIntoView({ block: 'center', inline: 'center', behavior: 'instant' });
  element.focus({ preventScroll: true });
  if (isField) {
    // React shadows `value` on the element, and ignores the event unless that setter is bypassed.
    const setValue = (text: string) =>
      Reflect.set(Object.getPrototypeOf(element), 'value', text, element);
    const previous = element.value;
    setValue(clear ? value : previous + value);
    // The browser empties a date or number field that is given anything else.
    if (value.trim() && !element.value) {
      setValue(previous);
      const message = `a field of type ${element.type} takes values like 2026-01-31, 14:30 or 1.5`;
      return { ok: false, errorCode: 'INVALID_ARGUMENT', message };
    }
  } else if (clear) element.textContent = value;
  else element.append(value);
  presses.noteEntered(element);

  const bubbling = { bubbles: true, composed: true };
  const inputType = clear ? 'insertReplacementText' : 'insertText';
  element.dispatchEvent(new InputEvent('input', { ...bubbling, inputType, data: value }));
  element.dispatchEvent(new Event('change', bubbling));
  if (pressEnter) {
    const enter = {
      ...bubbling,
      cancelable: true,
      key: 'Enter',
      code: 'Enter',
      keyCode: 13,
      which: 13,
    };
    const isUnhandled = ['keydown', 'keypress', 'keyup']
      .map((type) => element.dispatchEvent(new KeyboardEvent(type, enter)))
      .every(Boolean);
    if (isUnhandled && isField) element.form?.requestSubmit();
  }
  const { localName: tagName } = element;
  return { ok: true, action: 'fill', ref: target?.ref, tagName, valueLength: value.length };
}

export function selectOption(
  presses: Presses,
  request: { selector: string; value?: string; text?: string; index?: number },
): WriteResult {
  const { selector, value, text, index } = request;
  const notFound = (message: string) =>
    ({ ok: false, errorCode: 'ELEMENT_NOT_FOUND', message }) as const;
  const select = document.querySelector(selector);
  if (!(select instanceof HTMLSelectElement)) return notFound('SELECT element not found');
  const options = [...select.options];
  const option =
    (index === undefined ? undefined : options[Math.floor(index)]) ??
    options.find((one) => one.text.trim() === text) ??
    options.find((one) => one.value === value);
  if (!option) return notFound('option not found');
  select.selectedIndex = option.index;
  presses.noteEntered(select);
  for (const type of ['input', 'change']) select.dispatchEvent(new Event(type, { bubbles: true }));
  return { ok: true, selected: option.text, value: select.value };
}

export function focusElement(selector: string): WriteResult {
  const element = document.querySelector<HTMLElement>(selector);
  element?.focus();
  if (element) return { ok: true };
  return { ok: false, errorCode: 'ELEMENT_NOT_FOUND', message: 'selector not found' };
}

export function insertText(presses: Presses, text: string): WriteResult {
  const element = presses.focused();
  if (element.ownerDocument.execCommand('insertText', false, text)) {
    presses.noteEntered(element);
    return { ok: true, typedLength: text.length };
  }
  return {
    ok: false,
    errorCode: 'ELEMENT_NOT_INTERACTIVE',
    message: 'no text field has the focus',
  };
}

export function scrollPage(refs: Refs, request: Locator & Required<ScrollRequest>): WriteResult {
  const { target, selector, direction, pixels } = request;
  const { documentElement: root, body } = document;
  const behavior = 'instant';
  if (target || selector) {
    const element = target ? refs.find(target) : document.querySelector(selector ?? '');
    if (!element)
      return { ok: false, errorCode: 'ELEMENT_NOT_FOUND', message: 'selector not found' };
    if (!(element instanceof Element)) return element;
    if (target && element.localName === 'iframe') {
      const message = 'Browser WebBridge does not scroll inside iframe contents';
      return { ok: false, errorCode: 'ELEMENT_NOT_INTERACTIVE', message, ref: target.ref };
    }
    element.scrollIntoView({ block: 'center', inline: 'center', behavior });
  } else if (direction === 'top' || direction === 'bottom') {
    scrollTo({ left: 0, top: direction === 'top' ? 0 : root.scrollHeight, behavior });
  } else {
    const axis = direction === 'left' || direction === 'right' ? 'left' : 'top';
    scrollBy({ [axis]: direction === 'up' || direction === 'left' ? -pixels : pixels, behavior });
  }
  return {
    ok: true,
    scrolled: target ? 'ref' : selector ? 'selector' : direction,
    ...(target ? { ref: target.ref } : { selector }),
    scrollX: Math.round(scrollX),
    scrollY: Math.round(scrollY),
    viewport: { width: innerWidth, height: innerHeight },
    page: {
      width: Math.max(root.scrollWidth, body?.scrollWidth ?? 0, innerWidth),
      height: Math.max(root.scrollHeight, body?.scrollHeight ?? 0, innerHeight),
    },
  };
}
