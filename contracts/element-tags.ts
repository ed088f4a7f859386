// Selected page elements precede a user message as text for the agent (see `element-block.ts`). The
// chats show them as chips.

/**
 * Matches up to the bracket that ends the line; the element's text may contain quotes and brackets.
 */
const tag = String.raw`\[选中元素:\s*(<[^\n]*?>(?:\s*"[\s\S]*?")?)\](?=\n|$)`;
/** A tag in the middle of a line. */
const inlineTag = String.raw`\[选中元素:\s*(<[^>]+>(?:\s*"[^"]*")?)\]`;
const details = [
  String.raw`- (?:选择器|标签|样式):.*(?:\n|$)`,
  String.raw`- 文本:(?: "[\s\S]*?"(?=\n|$)|.*)(?:\n|$)`,
  '- HTML:\\s*\\n```html\\n[\\s\\S]*?\\n```(?:\\n|$)',
  String.raw`- HTML:.*(?:\n|$)`,
].join('|');

const block = new RegExp(`${tag}\\n(?:${details})*`, 'g');
const anyTag = new RegExp(`${tag}|${inlineTag}`, 'g');
const mayContainTags = (content: string) => content.includes('[选中元素:');

export function removeElementTags(content: string): string {
  if (!mayContainTags(content)) return content;
  return content.replace(block, '').replace(anyTag, '');
}

export function readElementTags(content: string): string[] {
  if (!mayContainTags(content)) return [];
  return [...content.matchAll(anyTag)].map(([, whole, inline]) => whole ?? inline ?? '');
}
