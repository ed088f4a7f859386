// Describes an element that the user selected in an app, for an agent. The chats recognise
// these lines by their prefixes and show chips instead.

export interface DescribedElement {
  selector: string;
  tag: string;
  text: string;
  html: string;
  styles: Record<string, string>;
}

const emptyValues: readonly string[] = ['', 'rgba(0, 0, 0, 0)', 'normal', '0px'];
const fence = '```';

function summarizeStyles(styles: DescribedElement['styles']): string {
  return Object.entries(styles)
    .filter(([, value]) => !emptyValues.includes(value))
    .map(([property, value]) => `${property}: ${value}`)
    .join(', ');
}

export function formatElementBlock({
  selector,
  tag,
  text,
  styles,
  html,
}: DescribedElement): string {
  const named = text ? ` "${text.slice(0, 80)}"` : '';
  const style = summarizeStyles(styles);
  return [
    `[选中元素: <${selector}>${named}]`,
    `- 选择器: ${selector}`,
    ...(tag ? [`- 标签: ${tag}`] : []),
    ...(text ? [`- 文本: "${text.slice(0, 100)}"`] : []),
    ...(style ? [`- 样式: \`${style}\``] : []),
    ...(html ? ['- HTML:', `${fence}html`, withoutFences(html.slice(0, 2000)), fence] : []),
  ].join('\n');
}

/** An app's page must not be able to end the code block, and go on in the user's name. */
const withoutFences = (html: string) => html.replaceAll(fence, '&#96;&#96;&#96;');
