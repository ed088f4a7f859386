// What the user has typed into a page, and how the page's next document gets it back.

export type FieldValue = string | boolean | string[];

/** Tells a field from the others of a page, also in another version of the page. */
type Description = Record<'tag' | 'id' | 'name' | 'label' | 'placeholder', string>;

interface FieldState extends Description {
  /** A field's value, an editor's HTML, whether a box is checked, or a list's selected values. */
  value: FieldValue;
  /** What it held before the user's first change. Undefined if only the page has filled it. */
  initial?: FieldValue | undefined;
  /** If the field has the focus. The ends are null where a field has no selection. */
  caret?: [start: number | null, end: number | null] | undefined;
}

interface ScrollState {
  tag: string;
  /** Its number among the elements with this tag. */
  place: number;
  left: number;
  top: number;
}

export interface PageState {
  url: string;
  historyState: unknown;
  sessionStorage: [key: string, value: string][];
  /**
   * Also those that the user has not changed, so that none takes another one's text. They are not filled:
   * a page that saves as one types would store the entry that was open in place of the one it opens with.
   */
  fields: FieldState[];
  /** Another element that has the focus, and may take keys as a canvas does. */
  focused?: { tag: string; place: number } | undefined;
  scrolled: ScrollState[];
  /** The page has changed since. Only text comes back, and only where the new page has no other. */
  isOfOlderPage?: boolean;
  /** Only the focus comes back. */
  isPlaceOnly?: boolean;
}

/** For `lendForms`. */
export interface FieldAccess {
  list(): HTMLInputElement[];
  read(field: HTMLInputElement): FieldValue;
  /** With `isOfUser`, the value counts as typed by the user. */
  write(field: HTMLInputElement, value: FieldValue, isOfUser?: boolean): void;
  /** What the field held before the user's first change; undefined if this is not the user's value. */
  initialOf(field: HTMLInputElement, value: FieldValue): FieldValue | undefined;
  /** What the field holds is not the user's any more. */
  forget(field: HTMLInputElement): void;
  describe(field: HTMLInputElement): object;
  isSame(field: HTMLInputElement, description: object): boolean;
}

export interface UserState {
  fields: FieldAccess;
  read(): PageState;
  /** Call it before the page's own scripts run. Settles once the user can go on typing. */
  restore(state: PageState): Promise<void>;
  /**
   * Inserts what the user has typed before the page had the keyboard. Until then, the page keeps the text
   * that it gets itself, which comes later. False if there is no field to insert it into.
   */
  continueTyping(text: string): boolean;
  /**
   * An agent begins or ends a step in the page, without real keys. What the user types from then on
   * still goes to the user's field.
   */
  noteAgent(isWorking: boolean): void;
}

/** Runs in the page, before the page's own scripts. */
export function followUserState(): UserState {
  const initialValues = new WeakMap<Element, FieldValue>();
  /** What the user's last change has led to, also if the page has tidied it up. */
  const userValues = new WeakMap<Element, string>();
  /** Fields of the previous document that this one doesn't have yet. */
  let missing: FieldState[] = [];
  let continueTyping = (_text: string) => false;

  const isEditor = (element: Element) => element.matches('[contenteditable]');
  const listFields = () =>
    [
      ...document.querySelectorAll<HTMLInputElement>(
        'input, textarea, select, [contenteditable]:read-write',
      ),
    ].filter(({ type }) => !['file', 'hidden', 'button', 'submit', 'reset'].includes(type));
  const readValue = (field: HTMLInputElement | HTMLSelectElement): FieldValue => {
    if (isEditor(field)) return field.innerHTML;
    if (field instanceof HTMLSelectElement)
      return [...field.selectedOptions].map((one) => one.value);
    return ['checkbox', 'radio'].includes(field.type) ? field.checked : field.value;
  };
  const caretOf = (field: HTMLInputElement): FieldState['caret'] => {
    if (field !== document.activeElement) return undefined;
    const selection = getSelection();
    if (!isEditor(field) || !selection?.focusNode)
      return [field.selectionStart, field.selectionEnd];
    const range = document.createRange();
    range.selectNodeContents(field);
    range.setEnd(selection.focusNode, selection.focusOffset);
    const { length } = range.toString();
    return [length, length];
  };
  const describe = (field: HTMLInputElement): Description => ({
    tag: field.type === 'password' ? 'password' : field.localName,
    id: field.id,
    name: field.name ?? '',
    label: (field.ariaLabel ?? field.labels?.[0]?.textContent ?? '').trim(),
    placeholder: field.placeholder ?? '',
  });

  const isSame = (a: Description, b: Description) =>
    a.tag === b.tag &&
    (a.id
      ? a.id === b.id
      : `${[a.name, a.label, a.placeholder]}` === `${[b.name, b.label, b.placeholder]}`);
  const agree = (a: Description, b: Description, ...keys: (keyof Description)[]) =>
    keys.every((key) => !a[key] || !b[key] || a[key] === b[key]);
  /** Another version of the page may reword a field's hint, or wrap it in a label. */
  const isAlike = (a: Description, b: Description) => agree(a, b, 'tag', 'id', 'name', 'label');
  const isPossible = (a: Description, b: Description) => agree(a, b, 'tag', 'id', 'name');

  const noteChange = (field: HTMLInputElement) => {
    if (!initialValues.has(field)) initialValues.set(field, readValue(field));
    userValues.delete(field);
    setTimeout(() => userValues.set(field, `${readValue(field)}`));
  };
  /** Undefined also once the page has put another entry into the field. */
  const initialOf = (field: HTMLInputElement, value: FieldValue) =>
    (userValues.get(field) ?? `${value}`) === `${value}` ? initialValues.get(field) : undefined;
  const noteInput = ({ isTrusted, target }: Event) =>
    isTrusted && noteChange(target as HTMLInputElement);
  // Boxes and lists report only the change itself.
  for (const type of ['beforeinput', 'input', 'change'])
    addEventListener(type, noteInput, { capture: true, passive: true });

  const readFields = (): FieldState[] => {
    const waiting = [...missing];
    const present = listFields().map((field): FieldState => {
      const value = readValue(field);
      const initial = initialOf(field, value);
      const state = { ...describe(field), value, initial, caret: caretOf(field) };
      // An empty field may not have got its text yet. The next page must not take it for another one.
      const isWaiting = value === '' && initial === undefined;
      const index = isWaiting ? waiting.findIndex((saved) => isSame(saved, state)) : -1;
      return waiting.splice(index, index < 0 ? 0 : 1)[0] ?? state;
    });
    return [...present, ...waiting];
  };

  const readFocused = (): PageState['focused'] => {
    const { activeElement: element, body } = document;
    // In another version of the page, the next key could press another button.
    const isOther = element && element !== body && !element.matches('a, button, input, summary');
    if (!isOther || listFields().some((field) => field === element)) return undefined;
    const { localName: tag } = element;
    return { tag, place: [...document.querySelectorAll(tag)].indexOf(element) };
  };

  const read = (): PageState => ({
    url: location.href,
    historyState: history.state,
    // Pages with an opaque origin have no storage.
    sessionStorage: origin === 'null' ? [] : Object.entries(sessionStorage),
    fields: readFields(),
    focused: readFocused(),
    scrolled: [...document.querySelectorAll('*')].flatMap((element) => {
      const { localName: tag, scrollLeft: left, scrollTop: top } = element;
      if (left === 0 && top === 0) return [];
      return { tag, place: [...document.querySelectorAll(tag)].indexOf(element), left, top };
    }),
  });

  const setValue = (field: HTMLInputElement, value: FieldValue) => {
    if (typeof value === 'boolean') {
      // Frameworks listen for clicks on boxes. A radio button is cleared by its checked sibling.
      if (field.checked !== value && (value || field.type === 'checkbox')) field.click();
      return;
    }
    if (`${readValue(field)}` === `${value}`) return;
    if (isEditor(field)) field.innerHTML = `${value}`;
    else if (field instanceof HTMLSelectElement) {
      for (const option of field.options) option.selected = value.includes(option.value);
    } else {
      // Frameworks replace the property of a single field, to tell the user's changes from their own.
      const { set } = Object.getOwnPropertyDescriptor(Object.getPrototypeOf(field), 'value') ?? {};
      set?.call(field, value);
    }
    for (const type of ['input', 'change']) field.dispatchEvent(new Event(type, { bubbles: true }));
  };
  const setCaret = (field: HTMLInputElement, [start, end]: [number | null, number | null]) => {
    field.focus({ preventScroll: true });
    if (start === null) return;
    if (!isEditor(field)) return field.setSelectionRange(start, end);
    const selection = getSelection();
    const texts = document.createTreeWalker(field, NodeFilter.SHOW_TEXT);
    let left = start;
    while (texts.nextNode()) {
      const { length } = texts.currentNode as Text;
      if (left < length) return selection?.collapse(texts.currentNode, left);
      left -= length;
    }
    selection?.selectAllChildren(field);
    selection?.collapseToEnd();
  };

  type Place = [HTMLInputElement, FieldState['caret']];
  const currentPlace = (): Place => {
    const field = document.activeElement as HTMLInputElement;
    return [field, listFields().includes(field) ? caretOf(field) : undefined];
  };
  const enter = ([field, caret]: Place) => {
    if (caret && field.isConnected && field !== document.activeElement) setCaret(field, caret);
  };
  /** Where the user was before the agent's first step; until the user goes on. */
  let userPlace: Place | undefined;
  /** Where the agent's last step has led, if the user has taken the focus back. */
  let agentPlace: Place | undefined;
  /** What the user types during a step. */
  let heldText: string | undefined;
  let stepTimer = 0;
  const returnToUser = () => {
    if (!userPlace) return;
    agentPlace = currentPlace();
    enter(userPlace);
    userPlace = undefined;
  };
  const noteAgent = (isWorking: boolean) => {
    clearTimeout(stepTimer);
    if (isWorking) {
      userPlace ??= currentPlace();
      if (agentPlace) enter(agentPlace);
      agentPlace = undefined;
      heldText ??= '';
      stepTimer = window.setTimeout(noteAgent, 10_000, false);
      return;
    }
    const text = heldText;
    heldText = undefined;
    if (!text) return;
    returnToUser();
    document.execCommand('insertText', false, text);
  };
  const noteUser = (event: Partial<KeyboardEvent> & Event) => {
    const { type, isTrusted, key = '', ctrlKey, metaKey } = event;
    if (!isTrusted) return;
    if (type === 'pointerdown') userPlace = undefined;
    else if (heldText === undefined) returnToUser();
    else if (!ctrlKey && !metaKey && (key.length === 1 || key === 'Enter')) {
      heldText += key === 'Enter' ? '\n' : key;
      event.preventDefault();
    }
  };
  for (const type of ['keydown', 'pointerdown'])
    addEventListener(type, noteUser, { capture: true });

  function restore(state: PageState): Promise<void> {
    const withoutRoute = (url: string) => url.replace(/[?#].*/, '');
    if (withoutRoute(location.href) !== withoutRoute(state.url)) return Promise.resolve();
    // Pages read their route as they start.
    if (location.href !== state.url) history.replaceState(null, '', state.url);
    for (const [key, value] of state.sessionStorage) sessionStorage.setItem(key, value);
    if (state.historyState !== null) history.replaceState(state.historyState, '');

    missing = state.fields;
    let { scrolled } = state;
    const own = missing.findLast(({ caret }) => caret);
    /** The field in which the user types. */
    let ownField: HTMLInputElement | undefined;
    let hasUserLeft = false;
    const found = new Set<Element>();

    const fill = (field: HTMLInputElement, { value, initial }: FieldState) => {
      // What the user changes meanwhile wins.
      if (initial === undefined || initialValues.has(field) || state.isPlaceOnly) return;
      const present = readValue(field);
      noteChange(field);
      const isText = typeof value === 'string';
      // An app may have stored a part of what was typed. Any other text belongs to another entry.
      const isExpected = isText && (present === initial || value.startsWith(`${present}`));
      if (isExpected || (!isText && !state.isOfOlderPage)) setValue(field, value);
    };
    /** The page may still get the text of the entry that it opens with. */
    let isDataExpected = true;
    const findFields = (isMatch: typeof isSame) => {
      const free = listFields().filter((field) => !found.has(field));
      const descriptions = free.map(describe);
      missing = missing.filter((saved) => {
        const index = descriptions.findIndex((one) => isMatch(saved, one));
        const [field] = index < 0 ? [] : free.splice(index, 1);
        if (!field) return true;
        descriptions.splice(index, 1);
        if (isDataExpected && saved.initial !== undefined && readValue(field) === '') return true;
        found.add(field);
        fill(field, saved);
        if (saved === own) ownField = field;
        return false;
      });
    };
    const scroll = ({ tag, place, left, top }: ScrollState) => {
      const element = document.querySelectorAll(tag)[place];
      element?.scrollTo({ left, top, behavior: 'instant' });
      // It may still be too small to scroll that far.
      return Math.hypot((element?.scrollLeft ?? 0) - left, (element?.scrollTop ?? 0) - top) < 1;
    };
    const noteAct = ({ type, key }: Partial<KeyboardEvent>) => {
      scrolled = [];
      hasUserLeft ||= type === 'pointerdown' || key === 'Tab' || key === 'Enter';
    };
    for (const type of ['pointerdown', 'keydown', 'wheel'])
      addEventListener(type, noteAct, { capture: true, passive: true });

    // The page of a new view may have the keyboard already, and have put it into another field.
    let earlyText = '';
    const keepKey = (event: KeyboardEvent) => {
      const { key, isTrusted, ctrlKey, metaKey } = event;
      if (!isTrusted || hasUserLeft || key.length !== 1 || ctrlKey || metaKey) return;
      earlyText += key;
      event.preventDefault();
    };
    if (own) addEventListener('keydown', keepKey, { capture: true });
    const { tag = '', place = 0 } = state.focused ?? {};
    const findFocused = () =>
      tag ? document.querySelectorAll<HTMLElement>(tag)[place] : undefined;
    const keepCaret = () => {
      if (!hasUserLeft) (ownField ?? findFocused())?.focus({ preventScroll: true });
    };
    continueTyping = (text) => {
      continueTyping = () => false;
      removeEventListener('keydown', keepKey, { capture: true });
      const userField = hasUserLeft && (document.activeElement as HTMLElement);
      if (ownField && own?.caret) setCaret(ownField, own.caret);
      if (ownField) noteChange(ownField);
      else keepCaret();
      // Elsewhere, as on a canvas, the selection can still be in a field that the page has focused.
      if (own && text + earlyText) document.execCommand('insertText', false, text + earlyText);
      if (userField) userField.focus();
      // The page may focus another field once it has its data.
      addEventListener('focusin', keepCaret, { once: true });
      setTimeout(() => removeEventListener('focusin', keepCaret), 1000);
      return own !== undefined;
    };

    const { promise, resolve } = Promise.withResolvers<void>();
    // Apps often render after the load event.
    const maxAttempts = 50;
    const attempt = (attemptsLeft: number, lastCount?: number) => {
      isDataExpected = attemptsLeft > maxAttempts - 3;
      findFields(isSame);
      const { length: count } = listFields();
      // While fields are still being added, one could take the text of another.
      if (count === lastCount && !hasUserLeft && !isDataExpected) {
        findFields(isAlike);
        // The last one must be the same, under another label.
        if (missing.length === 1 && count === found.size + 1) findFields(isPossible);
      }
      scrolled = scrolled.filter((one) => !scroll(one));
      if (attemptsLeft === 0) missing = scrolled = [];
      const isThere = own ? !missing.includes(own) : !state.focused || !!findFocused();
      if (isThere || attemptsLeft === 0) resolve();
      const isComplete = isThere && missing.length + scrolled.length === 0;
      if (!isComplete && attemptsLeft > 0) setTimeout(attempt, 100, attemptsLeft - 1, count);
    };
    addEventListener('load', () => setTimeout(attempt, 0, maxAttempts));
    return promise;
  }

  const fields: FieldAccess = {
    list: listFields,
    read: readValue,
    write(field, value, isOfUser = false) {
      if (isOfUser) noteChange(field);
      setValue(field, value);
    },
    initialOf,
    forget: (field) => void initialValues.delete(field),
    describe,
    isSame: (field, description) => isSame(describe(field), description as Description),
  };
  return { fields, read, restore, continueTyping: (text) => continueTyping(text), noteAgent };
}
