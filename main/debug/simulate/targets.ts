// Functions that run in an app's page to find, measure and fill the target of a step.
import type { HitTest, Point, Target } from '../../../contracts/debug/simulate.ts';
import { isShown, nameElement } from '../page/readers.ts';

export interface Measurement {
  point: Point;
  matchCount: number;
  isVisible: boolean;
  isEnabled: boolean;
  /** The browser drops clicks on it. An `aria-disabled` element still gets them. */
  ignoresClicks: boolean;
  isPassword: boolean;
  /** Real mouse input would open a native popup or start a native drag. */
  isNative: boolean;
  hitTest: HitTest;
}

/** The source of an expression that lists the target's elements. */
export const matchesSource = (target: Target) =>
  `(${findMatches})(${JSON.stringify(target)}, ${isShown})`;

export const measureSource = (target: Target, scrolls: boolean) =>
  `(${measure})(${matchesSource(target)}, ${scrolls}, ${nameElement}, ${isShown})`;

export const selectSource = (target: Target) => `(${selectContent})(${matchesSource(target)}[0])`;

export const setValueSource = (target: Target, value: string) =>
  `(${setValue})(${matchesSource(target)}[0], ${JSON.stringify(value)})`;

function findMatches(
  { selector, text, xy, frameId }: Target,
  isVisible: typeof isShown,
): Element[] {
  const frames = [...document.querySelectorAll('iframe')];
  const root = frameId
    ? frames.find(({ id, name }) => id === frameId || name === frameId)?.contentDocument
    : document;
  if (!root) return [];
  if (xy) return document.elementsFromPoint(xy.x, xy.y).slice(0, 1);
  if (selector) return [...root.querySelectorAll(selector)];

  const simplify = (label?: string | null) =>
    (label ?? '').replace(/\s+/g, ' ').trim().toLowerCase();
  const wanted = simplify(text);
  const labelsOf = (element: Element) => {
    const names = [
      'aria-label',
      'placeholder',
      ...(element.matches('[type=submit], [type=button]') ? ['value'] : []),
    ];
    return [element.textContent, ...names.map((name) => element.getAttribute(name))].map(simplify);
  };
  const partial = [...root.querySelectorAll('body *')].filter(
    (element) => labelsOf(element).some((label) => label.includes(wanted)) && isVisible(element),
  );
  const exact = partial.filter((element) => labelsOf(element).includes(wanted));
  const candidates = exact.length > 0 ? exact : partial;
  // In document order, an element's first matching descendant comes right after it.
  const innermost = candidates.filter(
    (element, index) => !element.contains(candidates[index + 1] ?? null),
  );
  const controls = innermost.filter((element) =>
    element.closest('button, a, input, textarea, label, [role=button]'),
  );
  return (controls.length > 0 ? controls : innermost).map((element) => {
    const { control } = element as HTMLLabelElement;
    return control && isVisible(control) ? control : element;
  });
}

function measure(
  matches: Element[],
  scrolls: boolean,
  name: typeof nameElement,
  isVisible: typeof isShown,
): Measurement | null {
  const [element] = matches;
  if (!element) return null;
  const root = element.ownerDocument;
  const centre = () => {
    const { x, y, width, height } = element.getClientRects()[0] ?? new DOMRect();
    return { x: x + width / 2, y: y + height / 2 };
  };
  const findCover = () => {
    const hit = root.elementFromPoint(centre().x, centre().y);
    const reaches = hit && (element.contains(hit) || hit.closest('label')?.control === element);
    return reaches ? undefined : (hit ?? root.documentElement);
  };
  if (scrolls && findCover())
    element.scrollIntoView({ block: 'center', inline: 'center', behavior: 'instant' });

  const frame = root.defaultView?.frameElement;
  const origin = frame?.getBoundingClientRect() ?? { x: 0, y: 0 };
  const cover = findCover();
  return {
    point: { x: centre().x + origin.x, y: centre().y + origin.y },
    matchCount: matches.length,
    isVisible: isVisible(element),
    isEnabled: !element.matches(':disabled, [aria-disabled=true]'),
    ignoresClicks:
      element.closest(
        'button:disabled, input:disabled, select:disabled, textarea:disabled, option:disabled',
      ) !== null,
    isPassword: element.matches(
      '[type=password i], [autocomplete*=password i], [name*=passw i], [id*=passw i]',
    ),
    isNative: element.closest('select, [type=color], [draggable=true]') !== null,
    hitTest: {
      element: name(element),
      ...(cover && { occluded_by: name(cover) }),
      pointer_events: getComputedStyle(element).pointerEvents,
    },
  };
}

/** Focuses the element within its page, which leaves the user's keyboard where it is. */
function selectContent(element: HTMLInputElement): 'text' | 'value' | 'keys' | 'read-only' {
  if (element.disabled || element.readOnly) return 'read-only';
  element.focus();
  if (element.isContentEditable) {
    element.ownerDocument.getSelection()?.selectAllChildren(element);
    return 'text';
  }
  if (!element.matches('input, textarea, select')) return 'keys';
  if (!/^(?:text|textarea|search|url|tel|email|password|number)$/.test(element.type))
    return 'value';
  element.select();
  return 'text';
}

/** For lists, dates, ranges and the like. False if the control does not take the value. */
function setValue(element: HTMLInputElement | HTMLSelectElement, text: string): boolean {
  const options = 'options' in element ? [...element.options] : [];
  const value = options.find(({ label }) => label === text)?.value ?? text;
  // Frameworks shadow `value` on the element itself, and ignore changes that are made through it.
  Reflect.set(Object.getPrototypeOf(element), 'value', value, element);
  for (const type of ['input', 'change']) element.dispatchEvent(new Event(type, { bubbles: true }));
  return element.value === value;
}

export function insertText(text: string): boolean {
  let root = document;
  while (root.activeElement?.localName === 'iframe')
    root = (root.activeElement as HTMLIFrameElement).contentDocument as Document;
  return root.execCommand(text ? 'insertText' : 'delete', false, text);
}
