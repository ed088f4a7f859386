import { Marked, type MarkedExtension, type Tokens } from 'marked';
import completeMarkdown from 'remend';

export type { Tokens } from 'marked';
export type Token = Tokens.Generic;

const isWidePunctuation = (character = '') => character > '~' && /\p{P}/u.test(character);

const extension: MarkedExtension = {
  gfm: true,
  extensions: [
    {
      // The usual rules leave `**重点：**内容` as it is: they expect blanks around bold text.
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
      // `text` is the note's name; as a block, `tokens` is what it says.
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

/** What has begun but not ended, such as bold text, looks from its start as it will at the end. */
const completion = {
  linkMode: 'text-only',
  katex: false,
  htmlTags: false,
  comparisonOperators: false,
  singleTilde: false,
} as const;

/** Nobody quotes so deep: it is a line drawn with the keyboard. */
const drawnLine = /^(?: {0,3}>){10}/m;

export function parseMarkdown(text: string, isUnfinished: boolean, linkDefinitions = ''): Token[] {
  try {
    if (drawnLine.test(text)) return asWritten(text);
    const source = isUnfinished ? completeMarkdown(text, completion) : text;
    return parser.lexer(linkDefinitions ? `${linkDefinitions}\n${source}` : source);
  } catch {
    // Lists can be nested too deep for the stack. One message must not take the chat with it.
    return asWritten(text);
  }
}

const asWritten = (text: string): Token[] => [
  { type: 'paragraph', raw: text, text, tokens: [{ type: 'escape', raw: text, text }] },
];
