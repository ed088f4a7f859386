// The elements that the user picked in the app. A selection applies to one message.
import { summarizeInline } from '../../../contracts/authoring/redact.ts';
import { foldWhitespace } from '../../../contracts/authoring/request-text.ts';
import { type DescribedElement, formatElementBlock } from '../../../contracts/element-block.ts';
import { isRecord, textOf } from '../../../contracts/records.ts';
import { postToHost } from '../host/channel.ts';
import { getState, setState } from '../state.ts';
import { t } from '../texts/catalog.ts';

const maxElements = 4;

export function setSelection(elements: unknown): void {
  const records = Array.isArray(elements) ? elements.filter(isRecord) : [];
  const selection = records.slice(0, maxElements).map(({ selector, tag, text, html, styles }) => ({
    selector: foldWhitespace(textOf(selector)),
    tag: textOf(tag).toLowerCase(),
    text: foldWhitespace(textOf(text)),
    html: textOf(html),
    styles: isRecord(styles) ? (styles as Record<string, string>) : {},
  }));
  setState({ selection });
}

export function takeSelection(): DescribedElement[] {
  const { selection } = getState();
  if (selection.length === 0) return selection;
  setState({ selection: [] });
  postToHost({ type: 'selected_elements_consumed' });
  return selection;
}

export function dismissSelection(): void {
  setState({ selection: [] });
  postToHost({ type: 'selected_elements_clear' });
}

export function selectedElementLabel({ text, tag, selector }: DescribedElement): string {
  if (!text) return selector ? `<${selector}>` : t('chat.thisElement');
  const kind = tag === 'button' ? t('chat.button') : tag || t('transcript.element');
  return t('chat.quotedElement', { text: summarizeInline(text, 30), kind });
}

export function buildPromptWithSelection(prompt: string, selection: DescribedElement[]): string {
  if (selection.length === 0) return prompt;
  return [
    t('prompts.selection'),
    ...selection.map((one) => formatElementBlock({ ...one, selector: one.selector || 'unknown' })),
    ...(prompt ? [`\n${t('prompts.request', { prompt })}`] : []),
  ].join('\n\n');
}
