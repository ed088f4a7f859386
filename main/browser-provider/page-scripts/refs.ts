// Runs in web pages. A ref is an element's position among the notable elements of the document.

/** What a snapshot said about an element. Positions shift, so an action compares it again. */
export interface ElementFacts {
  tagName: string;
  role: string;
  name: string;
}

export interface RefTarget {
  ref: string;
  /** `performance.timeOrigin` of the document that the snapshot showed. */
  loadedAt?: number;
  expected?: ElementFacts;
}

export interface Refusal {
  ok: false;
  errorCode: string;
  message: string;
  ref?: string;
  details?: object;
}

export type Refs = ReturnType<typeof createRefs>;

export function createRefs(maxText: number) {
  const roles: Record<string, string> = {
    a: 'link',
    button: 'button',
    input: 'input',
    textarea: 'textbox',
    select: 'combobox',
    img: 'img',
    iframe: 'iframe',
  };
  const isInteractive = (element: Element) =>
    element.matches('a, button, input, textarea, select, [onclick], [role="button"], [tabindex]');

  const roleFor = (element: Element) =>
    element.getAttribute('role') ||
    (/^h[1-6]$/.test(element.localName) ? 'heading' : (roles[element.localName] ?? 'text'));

  function nameFor(element: Element): string {
    const firstOf = (...attributes: string[]) =>
      attributes
        .map((attribute) => element.getAttribute(attribute))
        .find(Boolean)
        ?.trim();
    const name =
      firstOf('aria-label', 'title', 'alt') ||
      (element.localName === 'input' && firstOf('name', 'id', 'placeholder')) ||
      element.textContent.replace(/\s+/g, ' ').trim();
    return name.slice(0, maxText);
  }

  const factsOf = (element: Element): ElementFacts => ({
    tagName: element.localName,
    role: roleFor(element),
    name: nameFor(element),
  });

  function boundsOf(element: Element) {
    const { x, y, width, height } = element.getBoundingClientRect();
    const { round } = Math;
    return { x: round(x), y: round(y), width: round(width), height: round(height) };
  }

  /** The first elements that get a ref, in document order. */
  function collect(limit: number): Element[] {
    const candidates: Element[] = [];
    for (const element of document.body?.querySelectorAll('*') ?? []) {
      const { width, height } = element.getBoundingClientRect();
      const isCandidate = width > 0 && height > 0 && (isInteractive(element) || nameFor(element));
      if (isCandidate && candidates.push(element) >= limit) break;
    }
    return candidates;
  }

  function find({ ref, loadedAt, expected }: RefTarget): Element | Refusal {
    const refuse = (reason: string): Refusal => ({
      ok: false,
      ref,
      errorCode: 'ELEMENT_NOT_FOUND',
      message: `ref ${ref} ${reason}`,
    });
    // The user may have gone to another tab or page, whose elements can have the same names.
    if (loadedAt !== performance.timeOrigin)
      return refuse('is of another page; take a new snapshot');
    const position = Number(/^ref_([1-9]\d*)$/.exec(ref)?.[1] ?? 0);
    const element = collect(position)[position - 1];
    if (!element) return refuse('was not found in the current document');
    const { tagName, role, name } = factsOf(element);
    const isSame =
      !expected ||
      (tagName === expected.tagName && role === expected.role && name === expected.name);
    return isSame ? element : refuse('now names another element; take a new snapshot');
  }

  return { collect, find, factsOf, boundsOf, isInteractive };
}
