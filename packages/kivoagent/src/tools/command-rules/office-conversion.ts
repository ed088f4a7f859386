// Recognizes command lines that only convert documents, such as a text to a PDF, or its pages to pictures.
import { existsSync, readFileSync } from 'node:fs';
import { resolve } from 'node:path';
import { isInertPage } from '../../files/inert-page.ts';
import { hasLinkedFiles } from './outside-files.ts';
import { parsePlainLine } from './shell-parser.ts';

const officeProgram =
  /^(\/usr\/bin\/|\/Applications\/LibreOffice\.app\/Contents\/MacOS\/|C:\\Program Files\\LibreOffice\\program\\)?(soffice|libreoffice)(\.exe|\.com)?$/;
const format = /^(pdf|docx|xlsx|pptx|od[tsp]|rtf|txt|csv|png)(:[^/\\]*)?$/;
/** Without `--writer`, the PDF of a web page lacks its first paragraph. */
const harmlessOptions = ['--headless', '--writer'];
/** The program only takes these for what their names say. */
const plainText = /\.(txt|csv)$/i;
/**
 * It runs none of their macros, but loads the images that they link to. Only a program can put such a link into a zip
 * archive, whereas a text under such a name can be a page with links.
 */
const archive = /\.(docx|xlsx|pptx|od[tsp])$/i;

/** The options, the document, and how the names of the pictures begin. */
const picturesOfPages =
  /^(-(png|jpeg|singlefile|[rfl]\n\d+)\n)*(?!-)(?!.*:\/\/).+\n(?!-)[\p{L}\p{N}_. -]+$/u;

/** Whether it makes pictures of the pages of documents, in the folder in which it runs. */
const onlyDrawsPages = (line: string): boolean =>
  parsePlainLine(line, true)?.every(
    ([program, ...args]) => program === 'pdftoppm' && picturesOfPages.test(args.join('\n')),
  ) ?? false;

export const onlyConverts = (line: string, workdir: string): boolean =>
  (onlyDrawsPages(line) || onlyRunsOffice(line, workdir)) && !hasLinkedFiles(workdir);

const onlyRunsOffice = (line: string, workdir: string): boolean =>
  parsePlainLine(line.replace(/ --outdir \.(?=\s|$)/, ''))?.every(([program = '', ...args]) => {
    const at = args.indexOf('--convert-to');
    const files = args.toSpliced(at, 2).filter((arg) => !harmlessOptions.includes(arg));
    return (
      officeProgram.test(program) &&
      args.includes('--headless') &&
      at >= 0 &&
      format.test(args[at + 1] ?? '') &&
      files.every((file) => isPassive(file, resolve(workdir, file)))
    );
  }) ?? false;

function isPassive(file: string, path: string): boolean {
  if (file.startsWith('-') || !existsSync(path)) return false;
  if (plainText.test(file)) return true;
  const bytes = readFileSync(path);
  if (archive.test(file)) return bytes.subarray(0, 2).toString() === 'PK';
  return /\.html?$/i.test(file) && isInertPage(bytes.toString());
}
