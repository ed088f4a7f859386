// Splits a message about an element picked in an app into that element and the user's request.
import { splitCss } from './inline-style.ts';

interface ParsedSelectedElementUpdate {
  userRequest: string;
  element?: {
    selector: string;
    tag: string;
    text?: string;
    html?: string;
    styles?: Record<string, string>;
  };
}

export function parseSelectedElementUpdateMessage(message: string): ParsedSelectedElementUpdate {
  const whole = message.trim();
  const userRequest = /^(?:需求|Request):(.*)/ims.exec(whole)?.[1]?.trim() ?? whole;
  const line = (labels: string) =>
    new RegExp(`^-[ \\t]*(?:${labels})[ \\t]*:(.*)$`, 'im').exec(whole)?.[1]?.trim() ?? '';
  const [selector, tag] = [line('选择器|Selector'), line('标签|Tag')];
  if (!selector || !tag) return { userRequest };
  const text = /^"?([^"]*)"?$/.exec(line('文本|Text'))?.[1]?.trim() || undefined;
  const styles = parseStyles(line('样式|Styles').replace(/^`|`$/g, ''));
  return { userRequest, element: { selector, tag, text, html: readHtml(whole), styles } };
}

function parseStyles(list: string): Record<string, string> | undefined {
  const pairs: [name: string, value: string][] = [];
  for (const piece of splitCss(list, ',')) {
    const [, name, value = ''] = /^([^:]+):(.*)$/.exec(piece) ?? [];
    const last = pairs.at(-1);
    if (name) pairs.push([name.trim(), value.trim()]);
    // A piece without a name continues a list, such as a font family.
    else if (last && !piece.startsWith(':')) last[1] += `, ${piece}`;
  }
  return pairs.length > 0 ? Object.fromEntries(pairs) : undefined;
}

function readHtml(message: string): string | undefined {
  const rest = /^-[ \t]*HTML[ \t]*:(.*)/ims.exec(message)?.[1] ?? '';
  const html = /^\s*```html(.*?)```/s.exec(rest)?.[1] ?? rest.split(/\n(?:需求|Request):/i)[0];
  return html?.trim() || undefined;
}
