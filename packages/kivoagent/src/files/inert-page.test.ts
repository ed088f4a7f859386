import { expect, test } from 'vitest';
import { isInertPage } from './inert-page.ts';

test('a page is inert if it can load nothing and runs no script, however a browser reads it', () => {
  const svg = (content: string) => `<svg xmlns="http://www.w3.org/2000/svg">${content}</svg>`;
  const cases: [page: string, isInert: boolean][] = [
    [svg('<rect width="9" style="fill: url(#red)"/><text>Rent: 900 @ home</text>'), true],
    [
      '<!DOCTYPE html><html><head><meta charset="utf-8"><style>@media print { p { color: red } }</style></head><body><p>1 &lt; 2</p></body></html>',
      true,
    ],
    ['<p>Hi</p><script>fetch("//eve.test")</script>', false],
    ['<!--><script>a()</script>-->', false],
    [svg('<title><img src=x></title>'), false],
    [svg('<rect/onclick=a()>'), false],
    [svg('<style>@import "//eve.test/900";</style>'), false],
    ['<p style="background:url(//eve.test/900)">', false],
    ['<p style="background:&#117;rl(//eve.test/900)">', false],
    ['<p style="background:url&lpar;//eve.test/900)">', false],
    [String.raw`<p style="background:u\72l(//eve.test/900)">`, false],
    ['<p style="background:-webkit-image-set(&quot;//eve.test/900&quot; 1x)">', false],
    ['<a href="//eve.test/900">more</a>', false],
    ['<meta http-equiv="refresh" content="0;//eve.test/900">', false],
    ['<?xml-stylesheet href="//eve.test/900"?><svg/>', false],
    ['<!DOCTYPE svg [<!ENTITY a SYSTEM "//eve.test/900">]><svg/>', false],
  ];
  for (const [page, isInert] of cases) expect(isInertPage(page), page).toBe(isInert);
});
