import { expect, test } from 'vitest';
import { parseSelectedElementUpdateMessage } from './element-update.ts';
import { setInlineStyleProperty } from './inline-style.ts';

test('a message about an element is split into the element and the request', () => {
  const lines = [
    '- SELECTOR: #a',
    '- 标签 : p',
    '- Text: "Hi"',
    '- Styles: `color: rgb(1, 2, 3), font-family: Inter, serif`',
    '- HTML:\n```html\n<p>Hi</p>\n```',
    'Request: Larger\nand red',
  ];
  expect(parseSelectedElementUpdateMessage(lines.join('\n'))).toEqual({
    userRequest: 'Larger\nand red',
    element: {
      selector: '#a',
      tag: 'p',
      text: 'Hi',
      html: '<p>Hi</p>',
      styles: { color: 'rgb(1, 2, 3)', 'font-family': 'Inter, serif' },
    },
  });
  expect(parseSelectedElementUpdateMessage(' - Tag: p ')).toEqual({ userRequest: '- Tag: p' });
});

test('setting a style keeps the other declarations whole', () => {
  const kept = `background: url(data:image/png;base64,AA); content: ";color: x"`;
  let style = `Color: red; ${kept}`;
  const element = {
    getAttribute: () => style,
    setAttribute: (_name: string, value: string) => {
      style = value;
    },
  };
  setInlineStyleProperty(element, 'COLOR', 'blue');
  expect(style).toBe(`${kept}; color: blue;`);
});
