import { renderToStaticMarkup } from 'react-dom/server';
import { expect, test } from 'vitest';
import { MarkdownBlock } from './MarkdownBlock.tsx';

/** Without what only styles need. */
function draw(content: string): string {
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
    .replace(/ (?:class|style|type|target|rel|start|data-tone|data-size)="[^"]*"/g, '')
    .replace(/<(?:div|span)>|<\/(?:div|span)>/g, '|')
    .replace(/\|+/g, '|');
}

test('markdown becomes elements, and nothing else in the text does', () => {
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
  ];
  for (const [content, html] of cases) expect(draw(content), content).toBe(html);
});

test('numbered lines are answers to choose from, unless they hold more than a line', () => {
  expect(draw('5. **Yes**, `now`\n6. No')).toMatch(
    /<button>\|1\.\| \|Yes, now\|<\/button>.*2\.\| \|No/,
  );
  const steps = draw('1. Install:\n\n   ```sh\n   npm i\n   ```\n\n2. Start');
  expect(steps).toMatch(/^<ol><li>.*Install:.*npm i.*<li>.*Start.*<\/ol>$/s);
  expect(steps).not.toContain('<button>|1.');
});

test('code is labelled by its language, and loses no line that is none', () => {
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
      /^\|(.*?)\|?<button>.*<code>(.*)<\/code>/s.exec(draw(content)) ?? [];
    expect([shownLabel, shownCode], content).toEqual([label, code]);
  }
});
