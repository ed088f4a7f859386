// What can be seen to be wrong without using the page: buttons that nothing listens to, values that
// are missing, and a page that is wider than a phone.
import { callSource } from '@kivostrell/desktop-runtime';
import type { Finding } from '../../contracts/self-test/report.ts';
import type { TestedPage } from './tested-page.ts';

interface RemoteObject {
  objectId?: string;
}

interface Listener {
  type: string;
  scriptId: string;
  handler?: RemoteObject;
}

const GROUP = 'kivostrell-test';
/** More of them have one cause. */
const MAX_DEAD = 3;
const PHONE_WIDTH = 360;
const MAX_RESIZE_MS = 2_000;
/** What a press can cause. A form hears nothing of one on a button that doesn't send it. */
const press = /^(?:click|dblclick|pointer\w+|mouse\w+|touch\w+|keydown|keyup|focus|focusin)$/;

export async function findDeadButtons(page: TestedPage): Promise<Finding[]> {
  const { result } = await page.send<{ result: RemoteObject }>('Runtime.evaluate', {
    expression: callSource(listButtonPaths),
    objectGroup: GROUP,
  });
  // Few targets are shared by all buttons, such as the window.
  const known = new Map<string, Promise<boolean>>();
  const paths = await readMembers(page, result);
  const dead = await Promise.all(
    paths.map(async ([label, path]) => {
      const targets = await readMembers(page, path);
      const answers = targets.map(([numberedName, target]) => {
        const name = numberedName.replace(/^\d+ /, '');
        const isShared = name !== 'node';
        const answer = known.get(name) ?? hasHandler(page, target, isShared);
        if (isShared) known.set(name, answer);
        return answer;
      });
      return (await Promise.all(answers)).includes(true) ? [] : [label.replace(/^\d+ /, '')];
    }),
  );
  await page.send('Runtime.releaseObjectGroup', { objectGroup: GROUP });
  const labels = [...new Set(dead.flat())];
  return labels.slice(0, MAX_DEAD).map((subject) => ({ kind: 'dead-button', subject }));
}

async function listListeners(page: TestedPage, { objectId }: RemoteObject): Promise<Listener[]> {
  if (!objectId) return [];
  const reply = await page.send<{ listeners: Listener[] }>('DOMDebugger.getEventListeners', {
    objectId,
  });
  return reply.listeners;
}

/** A handler of the whole page that takes no event cannot tell which button was pressed. */
async function hasHandler(
  page: TestedPage,
  target: RemoteObject,
  isShared: boolean,
): Promise<boolean> {
  const listeners = await listListeners(page, target);
  const fromApp = listeners.filter(
    ({ type, scriptId }) => press.test(type) && page.thrown.scripts.get(scriptId)?.url,
  );
  if (!isShared) return fromApp.length > 0;
  const takeEvent = await Promise.all(
    fromApp.map(async ({ handler }) => {
      if (!handler?.objectId) return true;
      const { result } = await page.send<{ result: { value?: unknown } }>(
        'Runtime.callFunctionOn',
        {
          objectId: handler.objectId,
          functionDeclaration:
            'function () { return typeof this !== "function" || this.length > 0 || /\\bevent\\b|arguments|native code/.test(String(this)); }',
          returnByValue: true,
        },
      );
      return result.value !== false;
    }),
  );
  return takeEvent.includes(true);
}

async function readMembers(
  page: TestedPage,
  { objectId }: RemoteObject,
): Promise<[string, RemoteObject][]> {
  if (!objectId) return [];
  const { result } = await page.send<{
    result: { name: string; enumerable: boolean; value?: RemoteObject }[];
  }>('Runtime.getProperties', { objectId, ownProperties: true });
  return result.flatMap(({ name, enumerable, value }) =>
    enumerable && value ? [[name, value]] : [],
  );
}

/**
 * Each visible button that works only by a listener, with all that its clicks reach, from the button up
 * to the window. The names are numbered, so that equal ones stay apart.
 */
function listButtonPaths(): Record<string, Record<string, EventTarget>> {
  const paths: Record<string, Record<string, EventTarget>> = {};
  const hasOwnAction = (button: HTMLButtonElement) =>
    (button.form && button.type !== 'button') ||
    button.closest('a[href], label, summary, [popovertarget], [commandfor]') !== null;
  /** React listens at the root of its tree only, and keeps the handlers in a member of each element. */
  const reactHandler = (node: Node) => {
    const key = Object.keys(node).find((name) => name.startsWith('__reactProps$'));
    if (!key) return undefined;
    return Object.keys(Reflect.get(node, key) as object).some((name) => /^on[A-Z]/.test(name));
  };
  for (const button of document.querySelectorAll<HTMLButtonElement>('button, input[type=button]')) {
    if (hasOwnAction(button) || button.matches(':disabled, [aria-disabled=true]')) continue;
    const { width, height } = button.getBoundingClientRect();
    if (!width || !height || !button.checkVisibility({ visibilityProperty: true })) continue;
    const label = (button.innerText || button.ariaLabel || button.title || button.id).trim();
    const path: Record<string, EventTarget> = {};
    let isInReact = false;
    let isHandled = false;
    for (let node: Node | null = button; node; node = node.parentNode) {
      const answer = reactHandler(node);
      isInReact ||= answer !== undefined;
      isHandled ||= answer === true;
      const name = /^(?:html|body)$/i.test(node.nodeName) ? node.nodeName.toLowerCase() : 'node';
      path[`${Object.keys(path).length} ${node === document ? 'document' : name}`] = node;
    }
    path[`${Object.keys(path).length} window`] = window;
    if (isHandled) continue;
    paths[`${Object.keys(paths).length} ${label.slice(0, 60)}`] = isInReact ? {} : path;
    if (Object.keys(paths).length === 30) break;
  }
  return paths;
}

/** A button that follows has no space before its label. */
const placeholder =
  /(?<![a-z'"“「.-])(?:NaN|undefined|null|\[object \w+\]|Invalid Date)(?![a-z'"”」-])/;

/** Values that no page means to show, unless its own text uses the word too. */
export function findMissingValue(text: string, ownText: string): Finding[] {
  const line = text.split('\n').find((one) => placeholder.test(one)) ?? '';
  const [word = ''] = placeholder.exec(line) ?? [];
  if (!word || ownText.includes(word)) return [];
  return [{ kind: 'missing-value', subject: line.trim().slice(0, 60) }];
}

/** Takes the view to the width of a phone and back. */
export async function findOverflow(page: TestedPage): Promise<Finding[]> {
  const metrics = { width: PHONE_WIDTH, height: 720, deviceScaleFactor: 0, mobile: false };
  await page.send('Emulation.setDeviceMetricsOverride', metrics);
  try {
    const measure = () => page.runtime.page.run<string | null>(callSource(findWidest, PHONE_WIDTH));
    // Charts follow the width of the page a little later.
    const end = performance.now() + MAX_RESIZE_MS;
    let widest = await measure();
    while (widest !== null && performance.now() < end) {
      await page.do('wait', 100);
      widest = await measure();
    }
    return widest === null ? [] : [{ kind: 'scrolls-sideways', subject: widest }];
  } finally {
    await page.send('Emulation.clearDeviceMetricsOverride');
  }
}

/** The innermost element that reaches beyond the page; null if the page does not scroll. */
function findWidest(width: number): string | null {
  const root = document.scrollingElement ?? document.documentElement;
  if (innerWidth > width + 1) return null;
  const before = root.scrollLeft;
  root.scrollLeft = 1_000;
  const moved = root.scrollLeft;
  root.scrollLeft = before;
  // A few pixels are a shadow or a rounded border.
  if (moved < 8) return null;
  const reachesOut = (element: Element) => {
    const { right, width: own } = element.getBoundingClientRect();
    return own > 0 && right > width + 4;
  };
  const widest = [...document.body.querySelectorAll('*')].findLast(
    (one) => reachesOut(one) && !one.matches('script, style'),
  );
  if (!widest) return 'body';
  return (
    widest.localName +
    (widest.id ? `#${widest.id}` : [...widest.classList].map((one) => `.${one}`).join(''))
  );
}
