// The script that measures an app's controls. It leaves the page as it was.

export interface VisualProbeControl {
  tag: string;
  /** Finds exactly this element. */
  selector: string;
  type: string | null;
  text: string;
  /** Null for a password. */
  value: string | null;
  valueLength: number | null;
  placeholder: string | null;
  ariaLabel: string | null;
  title: string | null;
  disabled: boolean;
  readOnly: boolean;
  rect: Record<'left' | 'top' | 'right' | 'bottom' | 'width' | 'height', number>;
  visible: boolean;
  inViewport: boolean;
  display: string;
  visibility: string;
  opacity: string;
  pointerEvents: string;
  color: string;
  /** All layers blended. Empty when one of them is an image or a gradient. */
  backgroundColor: string;
  /** What a click in the middle of the control would hit. */
  topElement: { self: boolean; tag: string; selector: string; pointerEvents: string } | null;
}

export interface VisualProbeSnapshot {
  viewport: { width: number; height: number; devicePixelRatio: number };
  activeElement: string;
  visibleText: string;
  /** The page shows no text, image or control. */
  isBlank: boolean;
  formControls: VisualProbeControl[];
}

export const buildVisualProbeScript = () => `(${probePage})()`;

/** Runs in the app's page, so it can use nothing from outside its body. */
function probePage(): VisualProbeSnapshot {
  const canvas = new OffscreenCanvas(1, 1).getContext('2d', { willReadFrequently: true });
  const modal = document.querySelector('dialog:modal');
  const controls = document.querySelectorAll<HTMLInputElement>(
    'input, textarea, select, button, [contenteditable=true]',
  );
  const text = document.body?.innerText ?? '';
  return {
    viewport: { width: innerWidth, height: innerHeight, devicePixelRatio },
    activeElement: document.activeElement ? selectorFor(document.activeElement) : '',
    visibleText: text.slice(0, 1200),
    isBlank: text.trim() === '' && ![...document.querySelectorAll('body, body *')].some(isGraphic),
    formControls: [...controls].slice(0, 24).map(describe),
  };

  function isShown(element: Element): boolean {
    const { width, height } = element.getBoundingClientRect();
    const isRendered = element.checkVisibility({ opacityProperty: true, visibilityProperty: true });
    return isRendered && width > 0 && height > 0;
  }

  function isGraphic(element: Element): boolean {
    const media =
      'img, svg, canvas, video, audio, iframe, input, textarea, select, button, [contenteditable]';
    const hasImage = getComputedStyle(element).backgroundImage.includes('url(');
    return (element.matches(media) || element.shadowRoot !== null || hasImage) && isShown(element);
  }

  function describe(control: HTMLInputElement): VisualProbeControl {
    const { left, top, right, bottom, width, height } = control.getBoundingClientRect();
    const { display, visibility, opacity, pointerEvents, color } = getComputedStyle(control);
    const value = typeof control.value === 'string' ? control.value : null;
    // What lies behind a modal dialog is out of reach by design.
    const isReachable = modal ? modal.contains(control) : !control.closest('[inert]');
    const isOpaque = Number(opacity) > 0.01;
    const hit = findHit(control);
    const visible = isReachable && isShown(control) && isOpaque && !isBehindScreen(control, hit);
    const inViewport =
      width * height > 0 && right > 0 && bottom > 0 && left < innerWidth && top < innerHeight;
    return {
      tag: control.localName,
      selector: selectorFor(control),
      type: control.getAttribute('type'),
      text: (control.innerText || control.textContent).trim().slice(0, 120),
      value: control.type === 'password' ? null : (value?.slice(0, 120) ?? null),
      valueLength: value?.length ?? null,
      placeholder: control.getAttribute('placeholder'),
      ariaLabel: control.ariaLabel,
      title: control.getAttribute('title'),
      disabled: control.matches(':disabled'),
      readOnly: control.readOnly === true,
      rect: { left, top, right, bottom, width, height },
      visible,
      inViewport,
      display,
      visibility,
      opacity,
      pointerEvents,
      color: blend([color]),
      backgroundColor: findBackground(control),
      topElement: visible && inViewport && hit ? describeHit(control, hit) : null,
    };
  }

  /** A list may go on under a bar, so the control is scrolled to first, as a user would. */
  function findHit(control: Element): Element | null {
    const scrolled: { node: Element; left: number; top: number }[] = [];
    for (let node = control.parentElement; node; node = node.parentElement) {
      scrolled.push({ node, left: node.scrollLeft, top: node.scrollTop });
    }
    control.scrollIntoView({ block: 'center', behavior: 'instant' });
    const { left, top, right, bottom } = control.getBoundingClientRect();
    const middle = (from: number, to: number, size: number) =>
      (Math.max(from, 0) + Math.min(to, size - 1)) / 2;
    const hit = document.elementFromPoint(
      middle(left, right, innerWidth),
      middle(top, bottom, innerHeight),
    );
    for (const { node, ...position } of scrolled) {
      node.scrollTo({ ...position, behavior: 'instant' });
    }
    return hit;
  }

  /** Behind a start screen or a dialog of the app's own. A cover that shows nothing is a defect. */
  function isBehindScreen(control: Element, hit: Element | null): boolean {
    for (let cover = hit; cover && !cover.contains(control); cover = cover.parentElement) {
      const { width, height } = cover.getBoundingClientRect();
      const coversPage = width >= innerWidth * 0.95 && height >= innerHeight * 0.95;
      const isLayer = /fixed|absolute/.test(getComputedStyle(cover).position);
      if (coversPage && isLayer && (cover as HTMLElement).innerText?.trim()) return true;
    }
    return false;
  }

  function describeHit(
    control: HTMLInputElement,
    hit: Element,
  ): NonNullable<VisualProbeControl['topElement']> {
    // A click on its label reaches the control too.
    const self = control.contains(hit) || hit.closest('label')?.control === control;
    const { pointerEvents } = getComputedStyle(hit);
    return { self, tag: hit.localName, selector: selectorFor(hit), pointerEvents };
  }

  function selectorFor(element: Element): string {
    const name = element.getAttribute('name');
    const byName = element.localName + (name === null ? '' : `[name="${CSS.escape(name)}"]`);
    const id = element.getAttribute('id');
    const short = id ? `#${CSS.escape(id)}` : byName;
    if (document.querySelector(short) === element) return short;
    const levels: string[] = [];
    for (let node = element; node.parentElement; node = node.parentElement) {
      levels.unshift(`:nth-child(${[...node.parentElement.children].indexOf(node) + 1})`);
    }
    return [':root', ...levels].join('>');
  }

  function findBackground(control: Element): string {
    const layers: string[] = [];
    for (let node: Element | null = control; node; node = node.parentElement) {
      const { backgroundColor, backgroundImage } = getComputedStyle(node);
      if (backgroundImage !== 'none') return '';
      layers.unshift(backgroundColor);
      if (paint(layers)[3] === 255) return blend(layers);
    }
    const { colorScheme } = getComputedStyle(document.documentElement);
    const prefersDark = matchMedia('(prefers-color-scheme: dark)').matches;
    const isDark = colorScheme.includes('dark') && (prefersDark || !colorScheme.includes('light'));
    return blend([isDark ? '#121212' : '#ffffff', ...layers]);
  }

  /** As six hex digits; empty for layers that paint nothing. */
  function blend(layers: string[]): string {
    const [red = 0, green = 0, blue = 0, alpha] = paint(layers);
    return alpha ? `#${((red << 16) | (green << 8) | blue).toString(16).padStart(6, '0')}` : '';
  }

  /** The canvas understands every colour space that the page does. The lowest layer comes first. */
  function paint(layers: string[]): number[] {
    if (!canvas) return [];
    canvas.clearRect(0, 0, 1, 1);
    for (const layer of layers) {
      canvas.fillStyle = layer;
      canvas.fillRect(0, 0, 1, 1);
    }
    return [...canvas.getImageData(0, 0, 1, 1).data];
  }
}
