import type { ElementDescription, VisualProbe } from '../../../contracts/cli-bridge/runtime.ts';

/** Runs in the app's page, so it can use nothing from outside its body. */
export function probeVisuals(hitTestSelectors: string[]): VisualProbe {
  const controlSelector =
    'input, textarea, select, button, [contenteditable]:not([contenteditable="false"]), [role="textbox"], [tabindex]';
  const controls = [...document.querySelectorAll(controlSelector)].filter(isShown).slice(0, 40);
  const [target = controls[0]] = hitTestSelectors.flatMap((selector) => find(selector) ?? []);
  return {
    ok: true,
    viewport: { width: innerWidth, height: innerHeight, devicePixelRatio },
    location: location.href,
    title: document.title,
    hasFocus: document.hasFocus(),
    activeElement: document.activeElement && describe(document.activeElement),
    selection: readSelection(),
    elementFromPoint: target ? describe(target) : null,
    controls: controls.map(describe),
    visibleText: (document.body?.innerText ?? '').slice(0, 4000),
  };

  /** A selector that is not valid must not cost the caller the rest of the record. */
  function find(selector: string): Element | null {
    try {
      return document.querySelector(selector);
    } catch {
      return null;
    }
  }

  function isShown(element: Element): boolean {
    const { width, height } = element.getBoundingClientRect();
    return width > 0 && height > 0 && getComputedStyle(element).visibility !== 'hidden';
  }

  function selectorOf(element: Element): string {
    if (element.id) return `#${CSS.escape(element.id)}`;
    const levels: string[] = [];
    for (let node: Element | null = element; node && levels.length < 4; node = node.parentElement) {
      const { localName, classList, parentElement } = node;
      const classes = [...classList].slice(0, 2).map((name) => `.${CSS.escape(name)}`);
      const peers = [...(parentElement?.children ?? [])].filter((e) => e.localName === localName);
      const position = peers.length > 1 ? `:nth-of-type(${peers.indexOf(node) + 1})` : '';
      levels.unshift(localName + classes.join('') + position);
    }
    return levels.join(' > ');
  }

  function describe(element: Element): ElementDescription {
    const field = element as HTMLInputElement;
    const rect = element.getBoundingClientRect();
    const center = {
      x: Math.max(0, Math.min(innerWidth - 1, rect.left + rect.width / 2)),
      y: Math.max(0, Math.min(innerHeight - 1, rect.top + rect.height / 2)),
    };
    const top = document.elementFromPoint(center.x, center.y);
    const { display, visibility, opacity, pointerEvents, userSelect, color } =
      getComputedStyle(element);
    const { backgroundColor, fontSize, zIndex } = getComputedStyle(element);
    const background = findBackground(element);
    return {
      selector: selectorOf(element),
      tag: element.localName,
      type: element.getAttribute('type'),
      role: element.getAttribute('role'),
      text: (field.innerText || element.textContent || '').slice(0, 500),
      valueLength: typeof field.value === 'string' ? field.value.length : undefined,
      disabled: field.disabled === true,
      readOnly: field.readOnly === true,
      contentEditable: field.isContentEditable === true,
      rect: rect.toJSON(),
      center,
      style: {
        display,
        visibility,
        opacity,
        pointerEvents,
        userSelect,
        color,
        backgroundColor,
        effectiveBackgroundColor: background.color,
        effectiveBackgroundSelector: background.selector,
        fontSize,
        zIndex,
      },
      contrast: contrastOf(color, background.color),
      hitTest: {
        point: center,
        topSelector: top && selectorOf(top),
        topTag: top?.localName ?? null,
        isTopElement: element.contains(top),
      },
    };
  }

  function findBackground(element: Element): { color: string; selector: string } {
    for (let node: Element | null = element; node; node = node.parentElement) {
      const color = getComputedStyle(node).backgroundColor;
      const channels = parseRgb(color);
      if (channels && (channels[3] ?? 1) > 0.05) return { color, selector: selectorOf(node) };
    }
    // A transparent body would count as black; the canvas behind it is white.
    const color = document.body ? getComputedStyle(document.body).backgroundColor : '';
    return { color: !color || parseRgb(color) ? 'rgb(255, 255, 255)' : color, selector: 'body' };
  }

  function parseRgb(color: string): number[] | undefined {
    return /^rgba?\((.*)\)$/.exec(color)?.[1]?.split(',').map(Number);
  }

  function luminanceOf(color: string): number {
    const [r = Number.NaN, g = 0, b = 0] = (parseRgb(color) ?? [])
      .map((channel) => channel / 255)
      .map((c) => (c <= 0.03928 ? c / 12.92 : ((c + 0.055) / 1.055) ** 2.4));
    return 0.2126 * r + 0.7152 * g + 0.0722 * b;
  }

  function contrastOf(text: string, background: string): number | null {
    const both = [luminanceOf(text), luminanceOf(background)];
    const ratio = (Math.max(...both) + 0.05) / (Math.min(...both) + 0.05);
    return Number.isNaN(ratio) ? null : Math.round(ratio * 100) / 100;
  }

  function readSelection(): VisualProbe['selection'] {
    const field = document.activeElement as HTMLInputElement | null;
    if (typeof field?.selectionStart === 'number') {
      return {
        start: field.selectionStart,
        end: field.selectionEnd,
        valueLength: field.value.length,
      };
    }
    const selection = getSelection();
    return selection && { text: String(selection).slice(0, 500), rangeCount: selection.rangeCount };
  }
}
