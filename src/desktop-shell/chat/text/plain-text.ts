// Extracts the plain text from parsed markdown.
import type { Token } from './parse-markdown.ts';

let decoder: HTMLTextAreaElement | undefined;

/**
 * Decodes entities such as `&copy;` with the browser's parser. Without a DOM they are left as is.
 */
export function decodeEntities(text: string): string {
  if (!text.includes('&') || !globalThis.document) return text;
  return text.replace(/&(?:#\d{1,7}|#x[\da-f]{1,6}|\w{2,31});/gi, (entity) => {
    decoder ??= document.createElement('textarea');
    decoder.innerHTML = entity;
    return decoder.value;
  });
}

/**
 * Rejects schemes that could run code or reach the local system, and relative URLs, which would
 * resolve against the shell itself.
 */
export function safeUrl(written: string): string | undefined {
  const url = decodeEntities(written);
  return /^(?:https?|ircs?|mailto|xmpp):/i.test(url) ? url : undefined;
}

export const isLineBreakTag = (html: string) => /^<br\s*\/?>$/i.test(html.trim());

export function plainText(tokens: readonly Token[] = []): string {
  return tokens.map(plainTextOf).join('');
}

function plainTextOf(token: Token): string {
  switch (token.type) {
    case 'list':
      return token.items.map((item: Token) => `\n${plainText(item.tokens)}`).join('');
    case 'table':
      return [token.header, ...token.rows]
        .map((cells: Token[]) => cells.map(({ tokens }) => plainText(tokens)).join(', '))
        .join('\n');
    case 'br':
    case 'space':
      return ' ';
    case 'checkbox':
      return '';
    case 'codespan':
    case 'code':
    case 'escape':
      return token.text;
    case 'html':
      return isLineBreakTag(token.raw) ? ' ' : token.raw;
    default:
      if (token.tokens) return plainText(token.tokens);
      return decodeEntities('text' in token ? token.text : token.raw);
  }
}
