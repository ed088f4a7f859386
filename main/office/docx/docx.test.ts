import { chmodSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { buildDocx, GIF_HEADER, paragraph, readDocx } from '../../../testing/documents.ts';
import { useTemporaryUserData } from '../../../testing/user-data.ts';
import { readImageSize } from './image-size.ts';
import { insertImageIntoDocx, insertParagraphAfterAnchor } from './insert-image.ts';
import { extractDocxVisibleText } from './read-text.ts';
import { applyDocxTextReplacements, rewriteXmlPart } from './replace-text.ts';

const p = paragraph;

test('a replacement changes nothing but the text that it matches', () => {
  const preserved = (text: string) => `<w:t xml:space="preserve">${text}</w:t>`;
  const cases: [before: string, replacements: Record<string, string>, after: string][] = [
    [p('Tips: hello'), { Tips: 'Hints' }, p('Hints: hello')],
    [p('aGo', 'od d', 'ayz'), { 'Good day': 'Hi' }, p('aHi', '', 'z')],
    [p('a-a', 'ab'), { a: 'b', ab: 'c', b: 'x' }, p('b-b', 'c')],
    [p('R&amp;D &#x4e2d;&#25991;'), { 'R&D 中文': '<$&>' }, p('&lt;$&amp;&gt;')],
    [p('a.c', 'abc'), { 'a.c': 'x' }, p('x', 'abc')],
    [p('1') + p('2'), { 12: 'x' }, p('1') + p('2')],
    ['<w:tbl><w:tab/><w:t/><w:t>tab</w:t>', { tab: 'x' }, '<w:tbl><w:tab/><w:t/><w:t>x</w:t>'],
    ['<w:t>你好</w:t>', { 你好: 'Hello ' }, preserved('Hello ')],
    [preserved('a '), { a: 'b' }, preserved('b ')],
    [p('Hi'), { Hi: 'One\nTwo' }, '<w:p><w:r><w:t>One</w:t><w:br/><w:t>Two</w:t></w:r></w:p>'],
    [
      '<w:t>a</w:t><w:br/><w:t>b</w:t>',
      { 'a\nb': 'c\nd' },
      '<w:t>c</w:t><w:br/><w:t>d</w:t><w:t></w:t>',
    ],
    ['<w:t>a</w:t><w:br/><w:t>b</w:t>', { '\nb': ', b' }, '<w:t>a</w:t><w:t>, b</w:t><w:t></w:t>'],
  ];
  for (const [before, replacements, after] of cases) {
    const list = Object.entries(replacements).map(([find, replace]) => ({ find, replace }));
    expect(rewriteXmlPart(before, list).xml, before).toBe(after);
  }
});

test('a paragraph goes after its anchor, or before the section properties of the body', () => {
  const textBox = `<w:p><w:r><w:txbxContent>${p('Boxed')}<w:p/></w:txbxContent></w:r></w:p>`;
  const trackedSection = '<w:sectPr><w:sectPrChange><w:sectPr/></w:sectPrChange></w:sectPr>';
  const cases: [xmlWithPlace: string, anchors: string[]][] = [
    [`${p('Intro')}${p('Ti', 'ps')}@${p('Tips')}`, ['Missing', 'Tips', 'Intro']],
    [`${textBox}@${p('Next')}`, ['Boxed']],
    [`${p('a')}@${trackedSection}</w:body>`, []],
    [`<w:p><w:pPr><w:sectPr/></w:pPr></w:p><w:tbl>${p('a')}</w:tbl>@</w:body>`, []],
  ];
  for (const [expected, anchors] of cases) {
    expect(insertParagraphAfterAnchor(expected.replace('@', ''), '@', anchors).xml).toBe(expected);
  }
});

test('image sizes are read from the header', () => {
  const cases: [string, object | null][] = [
    ['89504e470d0a1a0a0000000d494844520000000300000002', { width: 3, height: 2 }],
    ['ffd8ffc400040000ffffc200110800020003', { width: 3, height: 2 }],
    ['ffd8ffe0ffff', null],
  ];
  for (const [hex, size] of cases) expect(readImageSize(Buffer.from(hex, 'hex'))).toEqual(size);
});

test('an edit keeps the other parts and a backup, and a failed one touches nothing', async () => {
  const folder = await useTemporaryUserData();
  const [path, imagePath] = [join(folder, 'a.docx'), join(folder, 'a.gif')];
  const others = { 'word/header1.xml': p('cat'), 'word/styles.xml': p('cat') };
  const original = buildDocx(p('cat, cat') + p(' ', 'cat'), others);
  writeFileSync(path, original);
  chmodSync(path, 0o600);
  writeFileSync(imagePath, GIF_HEADER);
  const image = { imagePath, widthInches: 2, altText: '"A"', align: 'left' as const };

  expect(await applyDocxTextReplacements(path, [{ find: 'cow', replace: '' }])).toBeUndefined();
  await expect(insertImageIntoDocx(path, { ...image, anchors: ['a b', 'x'] })).rejects.toThrow(
    'none of the requested anchor texts were found: a b, x',
  );
  expect([readdirSync(folder).length, readFileSync(path)]).toEqual([2, original]);

  const changes = await applyDocxTextReplacements(path, [
    { find: 'cat', replace: '狗' },
    { find: 'cow', replace: '牛' },
  ]);
  expect(changes?.notFound).toEqual(['cow']);
  expect(changes?.changedParts).toEqual([
    { part: 'word/document.xml', replacements: 3 },
    { part: 'word/header1.xml', replacements: 1 },
  ]);
  expect(readFileSync(changes?.backupPath ?? '')).toEqual(original);
  expect(await extractDocxVisibleText(path, 6)).toMatchObject({
    visibleText: '狗, 狗\n狗',
    truncated: true,
    textRunCount: 3,
    cjkTextRuns: [{}, { occurrences: 2, parts: ['word/document.xml', 'word/header1.xml'] }],
  });

  await insertImageIntoDocx(path, { ...image, anchors: [] });
  const { imagePart } = await insertImageIntoDocx(path, { ...image, anchors: [] });
  const parts = readDocx(readFileSync(path));
  expect(parts).toMatchObject({
    '[Content_Types].xml': '<Types><Default Extension="gif" ContentType="image/gif"/></Types>',
    'word/styles.xml': others['word/styles.xml'],
    [imagePart]: expect.stringContaining('GIF89a'),
  });
  expect(parts['word/_rels/document.xml.rels']).toMatch(`Id="rId2" Type=`);
  expect(parts['word/document.xml']?.match(/xmlns:wp=/g)).toHaveLength(1);
  expect(parts['word/document.xml']).toMatch(/cx="1828800" cy="914400".*descr="&quot;A&quot;"/);
  expect(statSync(path).mode & 0o777).toBe(0o600);
});
