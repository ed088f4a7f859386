// Runs in web pages. Says what pressing an element would send, so that the user can be asked before.

export interface Press {
  /** What the page calls it. */
  label: string;
  /** `open` leads somewhere or shows more, `submit` may send what was entered, `act` is any other. */
  kind: 'open' | 'submit' | 'act';
  /** What the agent has entered that could go with it. */
  entered: string;
  /** All that its form holds, whoever has entered it, for the user to see. */
  contents: string;
  /** It belongs to the fields of that text, which so says what it is for. */
  isOfFields: boolean;
  /** It only opens an address, as the form of a search does. */
  opensAddress: boolean;
}

/** For what is no element of the page, such as a dialog. */
export const pressOf = (label: string, kind: Press['kind'] = 'act', contents = ''): Press => ({
  ...{ label, kind, contents },
  ...{ entered: '', isOfFields: false, opensAddress: false },
});

export type Presses = ReturnType<typeof createPresses>;

export function createPresses() {
  // They last as long as the document, whose elements they are.
  const state = window as { __kivostrell_entered?: Set<Element>; __kivostrell_found?: Element };
  state.__kivostrell_entered ??= new Set();
  const enteredIn = state.__kivostrell_entered;
  const choices = '[type=radio], [type=checkbox], [role=radio], [role=checkbox], [role=switch]';

  const shorten = (text: string) => text.replace(/\s+/g, ' ').trim().slice(0, 100);
  const formOf = (element: Element): HTMLFormElement | null =>
    (element as HTMLInputElement).form ?? element.closest('form');

  const shownTextOf = (element?: Element) => (element as HTMLElement | undefined)?.innerText;

  function labelOf(element: Element): string {
    const inner = element.querySelector('img[alt], [aria-label], svg title');
    const names = [
      element.ariaLabel,
      shownTextOf(element),
      shownTextOf((element as HTMLInputElement).labels?.[0]),
      element.matches('input') && element.getAttribute('value'),
      element.getAttribute('title'),
      inner && (inner.getAttribute('alt') ?? inner.ariaLabel ?? inner.textContent),
    ];
    return shorten(names.find((name) => name && /\S/.test(name)) || '');
  }

  function textOf(element: Element): string {
    if (element instanceof HTMLSelectElement) return element.selectedOptions[0]?.text ?? '';
    if (element.matches(choices)) {
      const isChosen = element.matches(':checked, [aria-checked=true]');
      return isChosen ? labelOf(element) : '';
    }
    return 'value' in element ? String(element.value) : (shownTextOf(element) ?? '');
  }

  function kindOf(element: Element): Press['kind'] {
    const { protocol, pathname, hash } = element as HTMLAnchorElement;
    const isLink =
      element.matches('a[href]:not([role=button])') &&
      /^https?:$/.test(protocol) &&
      !(hash && pathname === location.pathname);
    const shows =
      'summary, label, select, :read-write, [aria-haspopup], [aria-expanded], [role=tab], [role=option], [role=row], [role=gridcell], [role=listitem]';
    if (isLink || element.matches(shows)) return 'open';
    if (element.matches(choices)) return 'act';
    // A button of another type leaves its form alone, unless a script does more.
    const isSubmitter = !formOf(element) || (element as HTMLButtonElement).type !== 'button';
    return isSubmitter ? 'submit' : 'act';
  }

  function opensAddress(form: HTMLFormElement | null): boolean {
    const action = form?.getAttribute('action');
    return (
      form?.method === 'get' &&
      !!action &&
      /^http/.test(URL.parse(action, document.baseURI)?.protocol ?? '')
    );
  }

  function describe(element: Element): Press {
    const form = formOf(element);
    const isBeside = (field: Element) => {
      const own = formOf(field);
      // A form without a button is sent by one that stands elsewhere.
      const isOpen = own && !form && !own.querySelector('button, [type=submit], [type=image]');
      return own === form || isOpen || field.getRootNode() !== document;
    };
    const fields = [...enteredIn].filter((field) => field.isConnected && isBeside(field));
    const join = (elements: Iterable<Element>) =>
      Array.from(elements, textOf).filter(Boolean).join('\n');
    const shown = form?.querySelectorAll(':read-write:not([type=password]), select');
    const entered = join(fields);
    return {
      label: labelOf(element),
      kind: kindOf(element),
      entered,
      contents: join(shown ?? []).slice(0, 2000),
      isOfFields: entered !== '' && form !== null,
      opensAddress: opensAddress(form),
    };
  }

  /** Also inside frames and components. */
  function focused(): Element {
    let element = document.activeElement ?? document.body;
    for (;;) {
      const inner = element.shadowRoot ?? (element as HTMLIFrameElement).contentDocument;
      if (!inner?.activeElement) return element;
      element = inner.activeElement;
    }
  }

  return {
    focused,
    /** Notes that the agent has entered or chosen something there. */
    noteEntered(element: Element) {
      const { control } = element as HTMLLabelElement;
      const field = control ?? element;
      if (field.matches(`select, :read-write, ${choices}`)) enteredIn.add(field);
    },
    /** Keeps the element for the next script, so that what is pressed is what was described. */
    hold: (element: Element) => {
      state.__kivostrell_found = element;
    },
    held: () => (state.__kivostrell_found?.isConnected ? state.__kivostrell_found : undefined),
    describe,
    /** For the Enter key in a field, which presses any other element. */
    describeEnter: (element: Element): Press =>
      element.matches(':read-write')
        ? { ...describe(element), label: 'Enter', kind: 'submit', isOfFields: true }
        : describe(element),
  };
}
