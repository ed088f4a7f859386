// What a page keeps when it reloads in another window. Both functions run in the page.

interface ElementState {
  selector: string;
  /** Of a field without an id. In another version of the page, its place may be another field's. */
  attributes?: [name: string, value: string | null][];
  /** A field's value, an editor's HTML, whether a box is checked, or a list's selected values. */
  value?: string | boolean | string[];
  /** Of the field that has the focus; null where a field has no selection. */
  selection?: [start: number | null, end: number | null];
  scroll?: [left: number, top: number];
}

export interface PageState {
  url: string;
  historyState: unknown;
  sessionStorage: [key: string, value: string][];
  elements: ElementState[];
  /**
   * The page has changed since. Only text comes back, and only into fields that the new page leaves
   * empty, so that its own values win.
   */
  isOfOlderPage?: boolean;
  /** `insertHeldText` follows, with what the user has typed since. */
  hasHeldText?: boolean;
}

/** Runs in the page. False if it has no field that waits for it. */
export function insertHeldText(text: string): boolean {
  return !dispatchEvent(new CustomEvent('kivo:held-text', { detail: text, cancelable: true }));
}

/** Runs in the page. True while its fields don't have their earlier text yet. */
export function isRestoring(): boolean {
  return !dispatchEvent(new Event('kivo:is-restoring', { cancelable: true }));
}

export function readPageState(): PageState {
  const selectorOf = (element: Element): string => {
    if (element.id) return `#${CSS.escape(element.id)}`;
    const parent = element.parentElement;
    if (!parent) return ':root';
    const position = [...parent.children].indexOf(element) + 1;
    return `${selectorOf(parent)} > ${CSS.escape(element.localName)}:nth-child(${position})`;
  };
  const readValue = (element: Element): ElementState['value'] => {
    if (element instanceof HTMLSelectElement) {
      return [...element.selectedOptions].map(({ value }) => value);
    }
    if (element instanceof HTMLTextAreaElement) return element.value;
    if (element.matches('[contenteditable]:read-write')) return element.innerHTML;
    if (!(element instanceof HTMLInputElement)) return undefined;
    if (['file', 'hidden', 'button', 'submit', 'reset'].includes(element.type)) return undefined;
    return ['checkbox', 'radio'].includes(element.type) ? element.checked : element.value;
  };
  const readSelection = (element: Element): ElementState['selection'] => {
    const { selectionStart = null, selectionEnd = null } = element as HTMLInputElement;
    return [selectionStart, selectionEnd];
  };
  const elements = [...document.querySelectorAll('*')].flatMap((element): ElementState[] => {
    const value = readValue(element);
    const { scrollLeft, scrollTop } = element;
    const isScrolled = scrollLeft !== 0 || scrollTop !== 0;
    if (value === undefined && !isScrolled) return [];
    const names =
      value === undefined || element.id ? [] : ['type', 'name', 'placeholder', 'aria-label'];
    return [
      {
        selector: selectorOf(element),
        attributes: names.map((name) => [name, element.getAttribute(name)]),
        value,
        selection: element === document.activeElement ? readSelection(element) : undefined,
        scroll: isScrolled ? [scrollLeft, scrollTop] : undefined,
      },
    ];
  });
  return {
    url: location.href,
    historyState: history.state,
    // Pages with an opaque origin have no storage.
    sessionStorage: origin === 'null' ? [] : Object.entries(sessionStorage),
    elements,
  };
}

/** Runs before the page's own scripts. */
export function restorePageState(state: PageState): void {
  const withoutRoute = (url: string) => url.replace(/[?#].*/, '');
  if (withoutRoute(location.href) !== withoutRoute(state.url)) return;
  // Pages read their route as they start.
  if (location.href !== state.url) history.replaceState(null, '', state.url);
  for (const [key, value] of state.sessionStorage) sessionStorage.setItem(key, value);
  if (state.historyState !== null) history.replaceState(state.historyState, '');

  const editedFields = new Set<EventTarget | null>();
  const restoreValue = (element: Element, value: ElementState['value']) => {
    const field = element as HTMLInputElement;
    const isEditor = element.matches('[contenteditable]');
    const present = isEditor ? element.textContent : field.value;
    if (state.isOfOlderPage && (typeof value !== 'string' || present)) return;
    if (typeof value === 'boolean') {
      // Frameworks listen for clicks on boxes. A radio button is cleared by its checked sibling.
      if (field.checked !== value && (value || field.type === 'checkbox')) field.click();
      return;
    }
    const options = element instanceof HTMLSelectElement ? [...element.options] : [];
    const snapshot = () =>
      JSON.stringify([field.value ?? field.innerHTML, options.map(({ selected }) => selected)]);
    const before = snapshot();
    // Frameworks replace the property of a single field, to tell the user's changes from their own.
    const { set } = Object.getOwnPropertyDescriptor(Object.getPrototypeOf(field), 'value') ?? {};
    if (isEditor) element.innerHTML = String(value);
    else if (typeof value === 'string') set?.call(field, value);
    else for (const option of options) option.selected = value?.includes(option.value) ?? false;
    if (snapshot() === before) return;
    for (const type of ['input', 'change']) field.dispatchEvent(new Event(type, { bubbles: true }));
  };
  /** What the user types before the field is back, and has its earlier text. */
  let earlyText = '';
  let heldText = state.hasHeldText ? undefined : '';
  let isFieldBack = false;
  const keepEarlyKey = (event: KeyboardEvent) => {
    const { key, isTrusted, ctrlKey, metaKey } = event;
    const isInField = document.activeElement && document.activeElement !== document.body;
    const isReady = isInField && heldText !== undefined;
    if (!isTrusted || isReady || key.length !== 1 || ctrlKey || metaKey) return;
    earlyText += key;
    event.preventDefault();
  };
  const takeHeldText = (event: Event) => {
    event.preventDefault();
    heldText = (event as CustomEvent<string>).detail;
    insertEarlyText();
    if (pending.length === 0) finish();
  };
  const stopKeepingKeys = () => {
    removeEventListener('keydown', keepEarlyKey, { capture: true });
    removeEventListener('kivo:held-text', takeHeldText);
  };
  const insertEarlyText = () => {
    if (!isFieldBack || heldText === undefined) return;
    stopKeepingKeys();
    const text = heldText + earlyText;
    heldText = earlyText = '';
    if (text) document.execCommand('insertText', false, text);
  };
  if (state.elements.some(({ selection }) => selection)) {
    addEventListener('keydown', keepEarlyKey, { capture: true });
    addEventListener('kivo:held-text', takeHeldText);
  }
  const restoreSelection = (element: Element, [start, end]: [number | null, number | null]) => {
    const field = element as HTMLInputElement;
    // The new page may have focused another one.
    if (document.activeElement === document.body || document.activeElement === field) {
      field.focus({ preventScroll: true });
      if (start !== null) field.setSelectionRange(start, end);
    }
    isFieldBack = true;
    insertEarlyText();
  };
  /** False while the element is missing or still too small to scroll that far. */
  const restore = (saved: ElementState): boolean => {
    const element = document.querySelector(saved.selector);
    if (!element) return false;
    const isOther = saved.attributes?.some(([name, text]) => element.getAttribute(name) !== text);
    if (state.isOfOlderPage && isOther) return false;
    if (saved.value !== undefined && !editedFields.has(element)) restoreValue(element, saved.value);
    saved.value = undefined;
    if (saved.selection) restoreSelection(element, saved.selection);
    saved.selection = undefined;
    if (!saved.scroll) return true;
    const [left, top] = saved.scroll;
    element.scrollTo({ left, top, behavior: 'instant' });
    return Math.abs(element.scrollLeft - left) < 1 && Math.abs(element.scrollTop - top) < 1;
  };

  const confirm = (event: Event) => event.preventDefault();
  addEventListener('kivo:is-restoring', confirm);
  const finish = () => {
    stopKeepingKeys();
    removeEventListener('kivo:is-restoring', confirm);
  };
  // Apps often render after the load event, so retry for a while.
  let pending = state.elements;
  let attemptsLeft = 50;
  const attempt = () => {
    pending = pending.filter((saved) => !restore(saved));
    const isDone = pending.length === 0 && heldText !== undefined;
    if (!isDone && --attemptsLeft > 0) return void setTimeout(attempt, 100);
    heldText ??= '';
    insertEarlyText();
    finish();
  };
  addEventListener('load', () => setTimeout(attempt));
  // What the user does meanwhile wins, but must not cost the text of the other fields.
  const noteEdit = ({ isTrusted, target }: Event) => {
    if (isTrusted) editedFields.add(target);
  };
  addEventListener('input', noteEdit, { capture: true });
  const forget = (what: 'scroll' | 'selection') => () => {
    for (const saved of state.elements) saved[what] = undefined;
  };
  const options = { capture: true, once: true, passive: true };
  addEventListener('pointerdown', forget('selection'), options);
  addEventListener('pointerdown', stopKeepingKeys, options);
  for (const type of ['pointerdown', 'keydown', 'wheel']) {
    addEventListener(type, forget('scroll'), options);
  }
}
