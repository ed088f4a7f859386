// Runs in the page of an app on a journey: a mouse above an element. Many rows show their buttons only then.
import type { Reader } from './reader.ts';

export type Hover = ReturnType<typeof createHover>;

export function createHover({ parentOf, isShown }: Reader) {
  const MARK = 'data-kivostrell-hover';
  const extended = new WeakSet<CSSStyleSheet>();
  const still = new CSSStyleSheet();
  still.replaceSync(`[${MARK}] { transition: none !important }`);
  let below = new Set<Element>();

  const extendRule = (sheet: CSSStyleSheet, index: number, cssText: string) => {
    try {
      sheet.insertRule(cssText.replaceAll(':hover', `:is(:hover, [${MARK}=on])`), index + 1);
      sheet.deleteRule(index);
    } catch {
      // Such as the hovered part of a scrollbar, which takes no attribute.
    }
  };
  /** Only the browser can set `:hover`, so the app's rules also get an attribute. */
  const extendSheets = () => {
    for (const sheet of document.styleSheets) {
      if (extended.has(sheet) || (sheet.href && !sheet.href.startsWith(origin))) continue;
      extended.add(sheet);
      for (const [index, { cssText }] of [...sheet.cssRules].entries())
        if (cssText.includes(':hover')) extendRule(sheet, index, cssText);
    }
  };

  /** Without elements, the mouse leaves the page. */
  const moveTo = (...elements: Element[]) => {
    if (elements.length + below.size === 0) return;
    extendSheets();
    const left = below;
    below = new Set();
    for (const element of elements)
      for (let one: Element | undefined = element; one && !below.has(one); one = parentOf(one))
        below.add(one);
    for (const one of left) one.setAttribute(MARK, 'off');
    for (const one of below) one.setAttribute(MARK, 'on');
    // What fades in or out is there or gone at once.
    document.adoptedStyleSheets.push(still);
    document.body.getBoundingClientRect();
    for (const one of left) if (!below.has(one)) one.removeAttribute(MARK);
    document.adoptedStyleSheets.splice(document.adoptedStyleSheets.indexOf(still), 1);
  };

  return {
    moveTo,
    /** Those that a mouse would find. */
    reveal(hidden: Element[]): Element[] {
      moveTo(...hidden);
      const revealed = hidden.filter(isShown);
      moveTo();
      return revealed;
    },
  };
}
