/** Like `trimStart`, but keeps the indent that makes the first line a code block. */
export function trimMarkdownStart(text: string): string {
  const start = text.search(/\S/);
  if (start < 0) return '';
  const lineStart = text.lastIndexOf('\n', start) + 1;
  const isIndentedCode = /^(?: {4}|\t)/.test(text.slice(lineStart, start));
  return text.slice(isIndentedCode ? lineStart : start);
}

export const trimMarkdown = (text: string) => trimMarkdownStart(text).trimEnd();
