// Runs in the page of an app on a journey: reads what a user can read.
import type { Clock } from './clock.ts';

export type Reader = ReturnType<typeof createReader>;

export function createReader({ now }: Clock) {
  /** Below it, even a trained eye sees no letters. */
  const MIN_CONTRAST = 1.25;
  const pen = new OffscreenCanvas(1, 1).getContext('2d', { willReadFrequently: true });

  /** Quotation marks, dashes and minus signs that readers take for the same. */
  const unifySigns = (text: string) =>
    text
      .replace(/[’‘]/g, "'")
      .replace(/[“”„]/g, '"')
      .replace(/[\u2010-\u2015\u2212]/g, '-');
  const normalize = (text: string) => unifySigns(text.replace(/[\s\u200b]+/g, ' ')).trim();

  /** Also within custom elements, whose content `querySelectorAll` leaves out. */
  const findAll = (selector: string, root: ParentNode = document): Element[] =>
    [...root.querySelectorAll('*')].flatMap((one) => [
      ...(one.matches(selector) ? [one] : []),
      ...(one.shadowRoot ? findAll(selector, one.shadowRoot) : []),
    ]);

  /** On the screen: a custom element is the parent of what it renders. */
  const parentOf = (node: Element | Text): Element | undefined =>
    node.assignedSlot ?? node.parentElement ?? (node.getRootNode() as ShadowRoot).host;

  /** The innermost element. */
  const elementAt = (
    x: number,
    y: number,
    root: DocumentOrShadowRoot = document,
  ): Element | null => {
    const element = root.elementFromPoint(x, y);
    const inner = element?.shadowRoot;
    return inner && inner !== root ? elementAt(x, y, inner) : element;
  };

  const listTexts = (node: Node): Text[] => {
    if (node instanceof Text) return [node];
    const slotted = node instanceof HTMLSlotElement ? node.assignedNodes() : [];
    const rendered =
      slotted.length > 0 ? slotted : ((node as Element).shadowRoot ?? node).childNodes;
    return [...rendered].flatMap(listTexts);
  };

  const isShown = (element: Element) => {
    const { width, height } = element.getBoundingClientRect();
    return (
      width > 0 &&
      height > 0 &&
      element.checkVisibility({ opacityProperty: true, visibilityProperty: true })
    );
  };

  const turnOf = (element: Element): DOMMatrix => {
    const { rotate, transform } = getComputedStyle(element);
    const [, axis, angle] = /^([xy]) (.+)$/.exec(rotate) ?? [];
    const turn = axis ? `rotate${axis.toUpperCase()}(${angle})` : '';
    return new DOMMatrix(`${turn} ${transform.replace('none', '')}`.trim());
  };
  /** As the back of a card that has not been turned yet. */
  const isTurnedAway = (element: Element): boolean =>
    ancestorsOf(element).some((face) => {
      if (getComputedStyle(face).backfaceVisibility !== 'hidden') return false;
      let turn = turnOf(face);
      for (let one = parentOf(face); one; one = parentOf(one)) {
        if (getComputedStyle(one).transformStyle !== 'preserve-3d') break;
        turn = turnOf(one).multiply(turn);
      }
      return turn.inverse().m33 < 0;
    });

  /** The text itself may be visible where its element has no size or no box, as a chord above a syllable. */
  const showsText = (element: Element): boolean => {
    const parent = parentOf(element);
    if (getComputedStyle(element).display === 'contents' && parent) return showsText(parent);
    // As in a sidebar that is closed.
    const isCutOff = () =>
      ancestorsOf(element).some(
        (one) => getComputedStyle(one).overflow !== 'visible' && !isShown(one),
      );
    const isOpen =
      isShown(element) ||
      (element.checkVisibility({ opacityProperty: true, visibilityProperty: true }) && !isCutOff());
    return isOpen && !isTurnedAway(element);
  };

  /** Red, green, blue and opacity of colours that lie on each other. */
  const mix = (colours: string[]): number[] => {
    if (!pen) return [];
    pen.clearRect(0, 0, 1, 1);
    for (const colour of ['#fff', ...colours]) {
      pen.fillStyle = colour;
      pen.fillRect(0, 0, 1, 1);
    }
    return [...pen.getImageData(0, 0, 1, 1).data];
  };

  const ancestorsOf = (element: Element) => {
    const all: Element[] = [];
    for (let one: Element | undefined = element; one; one = parentOf(one)) all.unshift(one);
    return all;
  };

  const backgroundsOf = (element: Element) =>
    ancestorsOf(element).map((one) => getComputedStyle(one).backgroundColor);

  const hasImage = (element: Element, part?: string) =>
    getComputedStyle(element, part).backgroundImage !== 'none';
  const isPainted = (element: Element, part?: string) =>
    hasImage(element, part) ||
    !/^rgba\(.*, 0\)$/.test(getComputedStyle(element, part).backgroundColor);

  /** Captions lie on pictures, and scores on the field of their game: beside it in the document. */
  const liesOnOther = (element: Element) => {
    const { left, top, width, height } = element.getBoundingClientRect();
    const [x, y] = [left + width / 2, top + height / 2];
    const isThere = (one: Element) => {
      const rect = one.getBoundingClientRect();
      return rect.left <= x && rect.right >= x && rect.top <= y && rect.bottom >= y;
    };
    return findAll('*', document.body).some((one) => {
      if (element.contains(one)) return false;
      if (one.contains(element)) return isPainted(one, '::before') || isPainted(one, '::after');
      return isThere(one) && (one.matches('img, canvas, video, svg') || isPainted(one));
    });
  };

  const isLegible = (element: Element) => {
    if (element instanceof SVGElement || ancestorsOf(element).some((one) => hasImage(one)))
      return true;
    const luminance = (colours: string[]) => {
      const [red = 0, green = 0, blue = 0] = mix(colours).map((value) => (value / 255) ** 2.2);
      return 0.2126 * red + 0.7152 * green + 0.0722 * blue + 0.05;
    };
    const backgrounds = backgroundsOf(element);
    const back = luminance(backgrounds);
    const front = luminance([...backgrounds, getComputedStyle(element).color]);
    return Math.max(back, front) / Math.min(back, front) >= MIN_CONTRAST || liesOnOther(element);
  };

  /** Texts that stand apart are separated by a blank, however they are nested. */
  const read = (
    root: Element = document.body,
    hasToBeLegible = true,
    without: Element[] = [],
  ): string => {
    const isIncluded = (element: Element) => !without.some((one) => one.contains(element));
    const legible = new Map<Element, boolean>();
    const range = document.createRange();
    let text = '';
    let end: DOMRect | undefined;
    for (const node of listTexts(root)) {
      const { data } = node;
      const parent = parentOf(node);
      if (!parent || parent.closest('script, style, select, textarea, title')) continue;
      if (!data.trim()) {
        text += ' ';
        continue;
      }
      const isKnown =
        legible.get(parent) ??
        (isIncluded(parent) && showsText(parent) && (!hasToBeLegible || isLegible(parent)));
      legible.set(parent, isKnown);
      range.selectNodeContents(node);
      const rects = [...range.getClientRects()].filter(({ width, height }) => width * height > 0);
      const [first] = rects;
      if (!isKnown || !first) continue;
      const isJoined =
        end &&
        Math.abs(first.left - end.right) < 1.5 &&
        Math.abs(first.bottom - end.bottom) < end.height / 2;
      text += isJoined ? data : ` ${data}`;
      end = rects[rects.length - 1];
    }
    const results = findAll('input[readonly]', root) as HTMLInputElement[];
    return normalize([text, ...results.filter(isShown).map(({ value }) => value)].join(' '));
  };

  /** Replaces {today}, {today-7} and {today+5-30y}. */
  const withDates = (text: string) =>
    text.replace(/\{today([+-]\d+)?(?:([+-]\d+)y)?\}/g, (_, days = 0, years = 0) => {
      const day = new Date(now());
      day.setDate(day.getDate() + Number(days));
      day.setFullYear(day.getFullYear() + Number(years));
      return day.toLocaleDateString('sv');
    });

  const betweenSignAndNumber = /(?<=\d) ?(?=[%\p{Sc}])|(?<=\p{Sc}) ?(?=\d)/u;
  /**
   * "5" is not a part of "15" or "5.20", but the same as "5.00". Authors know the words of a page, but
   * not their case, nor whether its language puts a blank before a sign such as %. `marks` are those that
   * numbers may hold.
   */
  const toPattern = (given: string, isExact = false, marks = '.,'): RegExp => {
    const text = withDates(given);
    const flags = isExact ? 'g' : 'gi';
    const [, source, own = ''] = /^\/(.+)\/([gimsu]*)$/s.exec(text) ?? [];
    if (source) return new RegExp(unifySigns(source), own.includes('u') ? `${flags}u` : flags);
    const body = text
      .split('…')
      .map((part) => normalize(part).split(betweenSignAndNumber).map(RegExp.escape).join(' ?'))
      .join('[^]*?');
    const before = /^\d/.test(text) ? `(?<!\\d|\\d[${marks}])` : '';
    const after = /\d$/.test(text) ? `(?!\\d|[${marks}](?!0{1,2}(?!\\d))\\d)` : '';
    return new RegExp(before + body + after, flags);
  };

  return {
    normalize,
    findAll,
    parentOf,
    elementAt,
    isShown,
    mix,
    backgroundsOf,
    read,
    withDates,
    toPattern,
  };
}
