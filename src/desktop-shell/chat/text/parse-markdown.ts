import { Marked, type MarkedExtension, type Tokens } from 'marked';
import completeMarkdown from 'remend';

export type { Tokens } from 'marked';
export type Token = Tokens.Generic;

const isWidePunctuation = (character = '') => character > '~' && /\p{P}/u.test(character);

const extension: MarkedExtension = {
  gfm: true,
  extensions: [
    {
      // CommonMark does not treat `**重点：**内容` as bold: it wants a space after the punctuation.
      name: 'strong',
      level: 'inline',
      start: (text) => text.indexOf('**'),
      tokenizer(source) {
        const match = /^\*\*([^\s*](?:[^*\n]*[^\s*])?)\*\*(?!\*)/.exec(source);
        const text = match?.[1];
        if (!match || !text) return undefined;
        if (!isWidePunctuation(text[0]) && !isWidePunctuation(text.at(-1))) return undefined;
        return { type: 'strong', raw: match[0], text, tokens: this.lexer.inlineTokens(text) };
      },
    },
    {
      // `text` is the footnote's label; a footnote definition also has its body in `tokens`.
      name: 'footnote',
      level: 'inline',
      start: (text) => text.indexOf('[^'),
      tokenizer(source) {
        const match = /^\[\^([^\]\s]+)\]/.exec(source);
        return match ? { type: 'footnote', raw: match[0], text: match[1] } : undefined;
      },
    },
    {
      name: 'footnote-text',
      level: 'block',
      tokenizer(source) {
        const match = /^\[\^([^\]\s]+)\]:[ \t]*([^\n]+(?:\n(?!\[\^)[^\n]+)*)(?:\n|$)/.exec(source);
        if (!match?.[2]) return undefined;
        const tokens = this.lexer.inlineTokens(match[2]);
        return { type: 'footnote', raw: match[0], text: match[1], tokens };
      },
    },
  ],
};
const parser = new Marked(extension);

/**
 * Options for closing unfinished syntax, such as bold text, so that it doesn't flicker while
 * streaming.
 */
const completion = {
  linkMode: 'text-only',
  katex: false,
  htmlTags: false,
  comparisonOperators: false,
  singleTilde: false,
} as const;

/** Ten or more `>` are an ASCII divider, not nested quotes. */
const asciiDivider = /^(?: {0,3}>){10}/m;

export function parseMarkdown(text: string, isUnfinished: boolean, linkDefinitions = ''): Token[] {
  try {
    if (asciiDivider.test(text)) return asPlainText(text);
    const source = isUnfinished ? completeMarkdown(text, completion) : text;
    return parser.lexer(linkDefinitions ? `${linkDefinitions}\n${source}` : source);
  } catch {
    // Deeply nested lists can overflow the stack, and one message must not crash the chat.
    return asPlainText(text);
  }
}

const asPlainText = (text: string): Token[] => [
  { type: 'paragraph', raw: text, text, tokens: [{ type: 'escape', raw: text, text }] },
];
