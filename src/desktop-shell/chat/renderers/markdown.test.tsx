import { renderToStaticMarkup } from 'react-dom/server';
import { expect, test } from 'vitest';
import type { ChatMessage } from '../../../store/chat/message.ts';
import { ChatRows, type MessageRow as MessageRowData } from '../list/chat-rows.ts';
import { MessageRow } from '../MessageRow.tsx';
import { MarkdownBlock } from './MarkdownBlock.tsx';
import { withoutAddresses } from './OutsideImage.tsx';

/** Renders markdown and strips the purely presentational markup. */
function render(content: string): string {
  const html = renderToStaticMarkup(
    <MarkdownBlock
      content={content}
      isUnfinished={false}
      continuesList={false}
      linkDefinitions=""
    />,
  );
  return html
    .replace(/<svg.*?<\/svg>/g, '')
    .replace(/ (?:class|dir|style|type|target|rel|start|data-tone|data-size)="[^"]*"/g, '')
    .replace(/<(?:div|span)>|<\/(?:div|span)>/g, '|')
    .replace(/\|+/g, '|');
}

test('markdown is rendered, while raw HTML and unsafe URLs are not', () => {
  const cases: [string, string][] = [
    ['<b onclick="x()">hi</b>', '|&lt;b onclick=&quot;x()&quot;&gt;hi&lt;/b&gt;|'],
    ['[a](javascript:alert(1))', '|<a>a</a>|'],
    ['![a](file:///etc/passwd)', '|<img alt="a"/>|'],
    ['[a](docs/a.md)', '|<a>a</a>|'],
    ['>'.repeat(3_000), `|${'&gt;'.repeat(3_000)}|`],
    ['1. '.repeat(9_000), `|${'1. '.repeat(9_000)}|`],
    ['**重点：**内容', '|<strong>重点：</strong>内容|'],
    [
      '看 https://example.com。下一句',
      '|看 <a href="https://example.com">https://example.com</a>。下一句|',
    ],
    ['- [x] a', '<ul><li><span role="img" aria-label="Done:" data-checked="true">|a</li></ul>'],
    ['1. one', '<ol><li>one</li></ol>'],
    // Below the page's own title.
    ['# a\n###### b', '<h2>a</h2><h6>b</h6>'],
  ];
  for (const [content, html] of cases) expect(render(content), content).toBe(html);
});

test('an image whose address may give something away loads only when the user asks for it', () => {
  const message: ChatMessage = {
    id: 'm',
    role: 'assistant',
    content: '![a](https://a.example/b.png?secret)',
    timestamp: '',
  };
  const show = (shown: ChatMessage) =>
    new ChatRows()
      .update([shown], 1)
      .map((row) =>
        renderToStaticMarkup(<MessageRow row={row as MessageRowData} isStreaming={false} />),
      )
      .join('');
  expect(show({ ...message, harmlessAddresses: ['https://a.example/b.png?secret'] })).toContain(
    '<img',
  );
  const text = show(message);
  expect(text).toMatch(/Show image from a\.example.*b\.png\?secret/);
  expect(text).not.toContain('<img');
  const svg = '<a href="https://a.example"><image href="https://a.example"></image></a>';
  expect(withoutAddresses(svg)).not.toMatch(/<(image|a)/);
});

test('a numbered list becomes quick replies unless its items contain blocks or links', () => {
  expect(render('5. **Yes**, `now`\n6. No')).toMatch(
    /<button>\|1\.\| \|Yes, now\|<\/button>.*2\.\| \|No/,
  );
  const steps = render('1. Install:\n\n   ```sh\n   npm i\n   ```\n\n2. Start');
  expect(steps).toMatch(/^<ol><li>.*Install:.*npm i.*<li>.*Start.*<\/ol>$/s);
  expect(steps).not.toContain('<button>|1.');
  expect(render('1. **[Docs](https://a.example)**\n2. No')).toBe(
    '<ol><li><strong><a href="https://a.example">Docs</a></strong></li><li>No</li></ol>',
  );
});

test('code is labelled by its language and only loses a first line that names one', () => {
  const cases: [string, string, string][] = [
    ['```sh\nls\n```', 'Bash', 'ls'],
    ['```c++\nx\n```', 'C', 'x'],
    ['```objc\nx\n```', 'objectivec', 'x'],
    ['```\njson\n{"a":1}\n```', 'JSON', '{&quot;a&quot;:1}'],
    ['```\nls\napple\n```', '', 'ls\napple'],
    ['```ts\nx\n\n\n```', 'TypeScript', 'x'],
  ];
  for (const [content, label, code] of cases) {
    const [, shownLabel, shownCode] =
      /^\|(.*?)\|?<button>.*<code>(.*)<\/code>/s.exec(render(content)) ?? [];
    expect([shownLabel, shownCode], content).toEqual([label, code]);
  }
});
