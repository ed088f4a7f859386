// Writes an answer as HTML, which word processors and mail programs take from the clipboard.
import { Marked, Renderer } from 'marked';
import { escapeHtml } from '../../../../contracts/escape-html.ts';
import { parseMarkdown } from './parse-markdown.ts';
import { isLineBreakTag, safeUrl } from './plain-text.ts';

const writer = new Marked({
  renderer: {
    html: ({ raw }) => (isLineBreakTag(raw) ? '<br>' : escapeHtml(raw)),
    // Its address could tell somebody what the answer says.
    image: ({ text }) => escapeHtml(text),
    link({ href, tokens }) {
      return safeUrl(href) ? false : this.parser.parseInline(tokens);
    },
    // The chat shows single line breaks too.
    text(token) {
      return Renderer.prototype.text.call(this, token).replaceAll('\n', '<br>');
    },
  },
  extensions: [
    {
      name: 'footnote',
      renderer({ text = '', tokens = [] }) {
        const label = `[${escapeHtml(text)}]`;
        return tokens.length > 0 ? `<p>${label} ${this.parser.parseInline(tokens)}</p>` : label;
      },
    },
  ],
});

export const formattedText = (markdown: string): string =>
  writer.parser(parseMarkdown(markdown, false) as Parameters<typeof writer.parser>[0]);
