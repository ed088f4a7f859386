// Recognizes command lines in which the office program only converts documents, such as a text to a PDF.
import { existsSync, readFileSync } from 'node:fs';
import { resolve } from 'node:path';
import { isInertPage } from '../../files/inert-page.ts';
import { parsePlainLine } from './shell-parser.ts';

const officeProgram =
  /^(\/usr\/bin\/|\/Applications\/LibreOffice\.app\/Contents\/MacOS\/|C:\\Program Files\\LibreOffice\\program\\)?(soffice|libreoffice)(\.exe|\.com)?$/;
const format = /^(pdf|docx|xlsx|pptx|od[tsp]|rtf|txt|csv|png)(:[^/\\]*)?$/;
/** The program runs none of their macros, and loads nothing that they name, unless somebody is there to allow it. */
const document = /\.(docx|xlsx|pptx|od[tsp]|rtf|txt|csv)$/i;

export const onlyConverts = (line: string, workdir: string): boolean =>
  parsePlainLine(line)?.every(([program = '', ...args]) => {
    const at = args.indexOf('--convert-to');
    const files = args.toSpliced(at, 2).filter((arg) => arg !== '--headless');
    return (
      officeProgram.test(program) &&
      args.includes('--headless') &&
      at >= 0 &&
      format.test(args[at + 1] ?? '') &&
      files.every((file) => isPassive(file, resolve(workdir, file)))
    );
  }) ?? false;

const isPassive = (file: string, path: string): boolean =>
  !file.startsWith('-') &&
  existsSync(path) &&
  (document.test(file) || (/\.html?$/i.test(file) && isInertPage(readFileSync(path, 'utf8'))));
