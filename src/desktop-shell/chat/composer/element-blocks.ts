// Formats the elements selected in an app for the agent. `text/element-tags.ts` recognises these
// lines by their prefixes and shows chips instead.
import type { SelectedElementTag } from '../../../store/chat/message.ts';

const emptyValues: readonly string[] = ['', 'rgba(0, 0, 0, 0)', 'normal', '0px'];
const fence = '```';

/** Puts the element descriptions before the draft. */
export function withElements(elements: readonly SelectedElementTag[], draft: string): string {
  return [...elements.map(elementBlock), ...(draft ? [draft] : [])].join('\n\n');
}

export function summarizeStyles(styles: SelectedElementTag['styles']): string {
  return Object.entries(styles)
    .filter(([, value]) => !emptyValues.includes(value))
    .map(([property, value]) => `${property}: ${value}`)
    .join(', ');
}

function elementBlock({ selector, tag, text, styles, html }: SelectedElementTag): string {
  const named = text ? ` "${text.slice(0, 80)}"` : '';
  const style = summarizeStyles(styles);
  return [
    `[选中元素: <${selector}>${named}]`,
    `- 选择器: ${selector}`,
    `- 标签: ${tag}`,
    ...(text ? [`- 文本: "${text.slice(0, 100)}"`] : []),
    ...(style ? [`- 样式: \`${style}\``] : []),
    ...(html ? ['- HTML:', `${fence}html`, html.slice(0, 2000), fence] : []),
  ].join('\n');
}
