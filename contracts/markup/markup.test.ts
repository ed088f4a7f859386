import { expect, test } from 'vitest';
import { cpuMsOf } from '../../testing/cpu-time.ts';
import {
  buildTagOutline,
  findElementBySelector,
  findMatchingCloseTag,
  listDeclaredIds,
} from './elements.ts';
import { type CodeRegion, findScriptCodeRegions, listScriptSymbols } from './script-code.ts';
import { parseSimpleSelector } from './selector.ts';
import { checkTagBalance } from './tag-balance.ts';

function codeIn(html: string): string[] {
  const regions: CodeRegion[] = [];
  findScriptCodeRegions(html, regions);
  return regions.map(({ start, end }) => html.slice(start, end));
}

test('code regions leave out strings, comments and scripts that no browser runs', () => {
  const cases: [string, string[]][] = [
    [`<script>a('x\\'y'); b</script>`, ['a(', '); b']],
    // biome-ignore lint/suspicious/noTemplateCurlyInString: the page's own template
    ['<script>`a${ {b} + `${c}` }d` + e</script>', [' {b} + ', 'c}', ' }', ' + e']],
    ['<script>a // b\nc /* d */ e', ['a ', 'c ', ' e']],
    ['<script type=module>a</script><script type="text/template">b</script>', ['a']],
    ['<!-- <script>a</script> --><style>"<script>"</style><SCRIPT src="x>y">b</SCRIPT >', ['b']],
  ];
  for (const [html, code] of cases) expect(codeIn(html), html).toEqual(code);
});

test('the tag balance check names the first error', () => {
  const cases: [string, string][] = [
    ['<div><br><img src="a"><p/></div><!-- <b> --><script>if (a <b) "</p>"</script>', ''],
    ['<my-card></div-x></my-card>', ''],
    ['<div><p></div>', 'mismatched tags: expected </p>, found </div>'],
    ['<div><SPAN>', '2 unclosed tag(s): div, span'],
    ['</p>', 'unexpected closing tag </p> with empty stack'],
  ];
  for (const [markup, detail] of cases) {
    expect(checkTagBalance(markup), markup).toEqual({ balanced: detail === '', detail });
  }
});

test('only simple selectors are parsed', () => {
  expect(parseSimpleSelector(' LI.a.-b#x[data-k="1"][hidden] ')).toEqual({
    tag: 'li',
    id: 'x',
    classes: ['a', '-b'],
    attrs: [{ name: 'data-k', value: '1' }, { name: 'hidden' }],
  });
  for (const refused of ['', 'a b', 'a>b', 'a,b', 'a:hover', '.1', '*', '[a=b]']) {
    expect(parseSimpleSelector(refused), refused).toBeUndefined();
  }
});

test('an element is found with the bounds of its content', () => {
  const cases: [string, string, string][] = [
    ['<!-- <p id=a>no</p> --><p id="a">yes</p>', '#a', 'yes'],
    ['<div class="x y"><!-- </div> --><div></div>"</div>', '.y', '<!-- </div> --><div></div>"'],
    ['<div id=a><script>"</div>"</script></div>', '#a', '<script>"</div>"</script>'],
    ['<ul><li class=x>one<li class=x>two</li></ul>', 'li.x', 'two'],
    ['<p title="a>b" data-k=\'v\'>q</p>', '[data-k="v"]', 'q'],
    ['<script>draw("<b id=t>in a script</b>")</script>', '#t', 'in a script'],
    ['<script>draw("<div id=t>")</script></div><div id=t>out</div>', '#t', 'out'],
    ['<div class="x"/>text', '.x', ''],
  ];
  for (const [html, selector, content] of cases) {
    const found = findElementBySelector(html, selector);
    const inner = found && html.slice(found.innerStart, found.innerEnd);
    expect(inner, html).toBe(content);
    expect(found?.isVoid, html).toBe(content === '');
  }
  expect(findElementBySelector('<div id=a>', '#a')).toBeUndefined();
  expect(findMatchingCloseTag('<p><p></p></p>', 'p', 3)).toBe(10);
});

test('the outline, the symbols and the ids give an overview of a page', () => {
  const html = `<main id="m" class="a b"><br><style>p{}</style><b></b></main>
    <script>function go(a) {} let f = x => x; var g = (a, b) => a; async function go() {} class C {}
    const h = 5, i = (3);</script>`;
  expect(buildTagOutline(html)).toBe('main#m.a.b\n  br\n  style\n  b\nscript');
  expect(buildTagOutline('<p>'.repeat(12)).split('\n')).toHaveLength(11);
  expect(listScriptSymbols(html)).toEqual([
    'function go()',
    'class C',
    'const f = () =>',
    'const g = () =>',
  ]);
  expect(listDeclaredIds('<a id=x><!-- <a id=n> --><script>"<a id=n>"</script><b id="y">')).toEqual(
    ['x', 'y'],
  );
});

// A scanner that looks ahead from every "<" or quote takes minutes on this input.
test('a long line of unclosed tags and quotes is scanned in linear time', () => {
  const scanners = [
    buildTagOutline,
    checkTagBalance,
    codeIn,
    listScriptSymbols,
    listDeclaredIds,
    (html: string) => findElementBySelector(html, '.x'),
    (html: string) => findMatchingCloseTag(html, 'a', 0),
  ];
  const parts = ['<a ', '<a \'"', "<a '>'", '<!--', '<p class=x>', '<script><!--//</script>'];
  for (const part of [...parts, 'const a=(', 'function a', '</script ']) {
    const line = `<script>${part}</script>${part.repeat(300_000 / part.length)}`;
    for (const text of [line, `<script>${line}`]) {
      for (const scan of scanners) {
        expect(
          cpuMsOf(() => scan(text)),
          part,
        ).toBeLessThan(1000);
      }
    }
  }
});
