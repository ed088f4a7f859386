import { expect, test } from 'vitest';
import { withElements } from './element-blocks.ts';
import { parseNewSessionCommand, suggestedCommands } from './slash-commands.ts';

test('selected elements precede the draft, truncated and without default styles', () => {
  const element = { id: '1', breadcrumbs: [], rect: { x: 0, y: 0, width: 1, height: 1 } };
  const plain = {
    ...element,
    selector: 'div.gap',
    tag: 'div',
    text: '',
    html: '',
    styles: { margin: '0px', color: 'rgba(0, 0, 0, 0)', font: 'normal', float: '' },
  };
  const rich = {
    ...element,
    selector: '#buy',
    tag: 'button',
    text: 'x'.repeat(150),
    html: `<b>${'y'.repeat(5000)}`,
    styles: { color: 'red', margin: '0px', width: '3px' },
  };
  expect(withElements([plain, rich], 'Make it round')).toBe(
    [
      '[选中元素: <div.gap>]\n- 选择器: div.gap\n- 标签: div',
      `[选中元素: <#buy> "${'x'.repeat(80)}"]\n- 选择器: #buy\n- 标签: button\n- 文本: "${'x'.repeat(100)}"\n- 样式: \`color: red, width: 3px\`\n- HTML:\n\`\`\`html\n<b>${'y'.repeat(1997)}\n\`\`\``,
      'Make it round',
    ].join('\n\n'),
  );
});

test('/new is recognised alone or with a single-line title', () => {
  const cases: [string, { title?: string } | null][] = [
    ['/new', {}],
    [' /NEW   ', {}],
    ['/new  My trip  ', { title: 'My trip' }],
    ['/new\nMy trip', { title: 'My trip' }],
    ['/new My\ntrip', null],
    ['/newer', null],
    ['see /new', null],
  ];
  for (const [text, command] of cases) {
    expect(parseNewSessionCommand(text), JSON.stringify(text)).toEqual(command);
  }
});

test('commands are suggested until their name is complete', () => {
  const offered = ['/', '/N', '/ew', '/x', '/new', '/new trip', 'a /n', ''].filter(
    (draft) => suggestedCommands(draft).length > 0,
  );
  expect(offered).toEqual(['/', '/N', '/ew']);
});
