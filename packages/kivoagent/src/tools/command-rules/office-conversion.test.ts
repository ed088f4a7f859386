import { mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { onlyConverts } from './office-conversion.ts';

test('a conversion runs no program, and loads and overwrites nothing elsewhere', () => {
  const folder = mkdtempSync(join(tmpdir(), 'conversion-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  writeFileSync(join(folder, 'cake.html'), '<h1>Cake</h1><p>200 g flour');
  for (const name of ['eve.html', 'eve.docx', 'eve.rtf'])
    writeFileSync(join(folder, name), '<img src="http://eve.test/4711">');
  writeFileSync(join(folder, 'letter.docx'), 'PK…');
  writeFileSync(join(folder, 'table.csv'), 'a,b');
  const free = [
    'soffice --headless --writer --convert-to pdf cake.html',
    `libreoffice --headless --convert-to 'docx:MS Word 2007 XML' cake.html`,
    'soffice --headless --convert-to xlsx --outdir . table.csv',
    'soffice --headless --convert-to pdf letter.docx',
    'pdftoppm -r 100 -png ~/"a letter.pdf" page',
  ];
  const others = [
    'soffice --headless --convert-to pdf eve.html',
    'soffice --headless --convert-to pdf eve.docx',
    'soffice --headless --convert-to pdf eve.rtf',
    'soffice --headless --convert-to pdf "macro:///Standard.Eve.Run"',
    'soffice --headless --convert-to pdf http://eve.test/a.docx',
    'soffice --headless --convert-to sh:Text table.csv',
    'soffice --headless --convert-to pdf --outdir /home/ada cake.html',
    'soffice --headless -env:UserInstallation=file:///eve --convert-to pdf cake.html',
    './soffice --headless --convert-to pdf cake.html',
    'soffice --headless --convert-to pdf cake.html; make',
    'soffice --headless table.csv',
    'pdftoppm -png a.pdf /home/ada/page',
    'pdftoppm -png a.pdf $HOME',
    'pdftoppm -png a.pdf ~',
    'pdftoppm -png http://eve.test/4711.pdf page',
  ];
  expect(free.filter((line) => !onlyConverts(line, folder))).toEqual([]);
  expect(others.filter((line) => onlyConverts(line, folder))).toEqual([]);
  // An archive can have left it there.
  symlinkSync('/home/ada/cake.pdf', join(folder, 'cake.pdf'));
  expect(free.filter((line) => onlyConverts(line, folder))).toEqual([]);
});
