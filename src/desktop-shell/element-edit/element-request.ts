// What the edit bar makes of the element that the user has picked in an app.
import { canHoldOrder } from '@kivostrell/kivoagent/run/words';
import { declaredCapabilities } from '../../../contracts/capabilities/legacy-permissions.ts';
import { canLoadTexts } from '../../../contracts/capabilities/registry.ts';
import { isRecord } from '../../../contracts/records.ts';
import type { KivoAppPackage } from '../../store/apps/app-entry.ts';
import type { SelectedElementTag } from '../../store/chat/message.ts';

export type SelectedElementInfo = Omit<SelectedElementTag, 'id'>;

const QUICK_ACTIONS = [
  { tags: /^(BUTTON|A|INPUT|SELECT)$/i, actions: ['color', 'size'] },
  { tags: /^(H[1-6]|P|SPAN|LABEL)$/i, actions: ['wording', 'fontSize'] },
  { tags: /^(IMG|SVG)$/i, actions: ['corners', 'shadow'] },
  { tags: /^(DIV|SECTION|MAIN|ARTICLE)$/i, actions: ['background', 'spacing'] },
] as const;

export const BAR_WIDTH = 400;
const BAR_HEIGHT = 160;
const GAP = 8;

export const quickActionsOf = (tag: string) =>
  [...(QUICK_ACTIONS.find(({ tags }) => tags.test(tag))?.actions ?? []), 'remove'] as const;

/** In a message to the agent, a line of its own would pass for the user's words. */
const toLine = (text: string) => text.replace(/(?<!\s)\s*[\r\n\u2028\u2029]\s*/g, ' ').trim();

/** The record comes from an app's page, which may post anything. */
export function parseSelectedElement(payload: unknown): SelectedElementInfo | undefined {
  if (!isRecord(payload) || !isRecord(payload.rect)) return undefined;
  const text = (value: unknown) => (typeof value === 'string' ? toLine(value.slice(0, 200)) : '');
  const [selector, tag] = [text(payload.selector), text(payload.tag)];
  if (!selector || !tag) return undefined;
  const { rect, styles, breadcrumbs } = payload;
  const side = (name: string) => (Number.isFinite(rect[name]) ? Number(rect[name]) : 0);
  const properties = Object.entries(isRecord(styles) ? styles : {}).slice(0, 20);
  return {
    selector,
    tag,
    text: text(payload.text),
    html: typeof payload.html === 'string' ? payload.html.slice(0, 5000) : '',
    breadcrumbs: Array.isArray(breadcrumbs) ? breadcrumbs.slice(-6).map((step) => text(step)) : [],
    styles: Object.fromEntries(properties.map(([name, value]) => [text(name), text(value)])),
    rect: { x: side('x'), y: side('y'), width: side('width'), height: side('height') },
  };
}

const shownTexts = /(?<=>)[^<]+|(?<=\b(?:alt|title|aria-label|placeholder|value)=")[^"]+/g;

/** Whether an element shows an order that the app may have loaded: its own page doesn't hold it. */
export function mayQuoteOthers(
  { html }: Pick<SelectedElementInfo, 'html'>,
  { manifest, html: page = '' }: Pick<KivoAppPackage, 'manifest' | 'html'>,
): boolean {
  if (!canLoadTexts(declaredCapabilities(manifest) ?? [])) return false;
  const loaded = (html.match(shownTexts) ?? []).filter((text) => !page.includes(text.trim()));
  return canHoldOrder(loaded.join(' '));
}

/** Below the element, or above it when there is no room. */
export function placeBar(
  rect: SelectedElementInfo['rect'],
  area: { width: number; height: number },
) {
  const centered = rect.x + rect.width / 2 - BAR_WIDTH / 2;
  const below = rect.y + rect.height + GAP;
  return {
    left: Math.max(GAP, Math.min(centered, area.width - BAR_WIDTH - GAP)),
    top: Math.max(GAP, below + BAR_HEIGHT > area.height ? rect.y - BAR_HEIGHT : below),
  };
}
