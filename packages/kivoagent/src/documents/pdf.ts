import { fileURLToPath } from 'node:url';
import { messageOf } from '@kivostrell/node-kit/message-of';
import { getDocumentProxy, renderPageAsImage } from 'unpdf';
import type { Block } from './read-document.ts';

/** Many Chinese and Japanese files name their character encoding without including it. */
const encodings = new URL('../../../../node_modules/pdfjs-dist/cmaps', import.meta.url);

/** Readable for a model, and within the limits of the common providers. */
const imageHeight = 1_500;

type Pdf = Awaited<ReturnType<typeof getDocumentProxy>>;

/** Pages without text, such as those of a scan, can be seen as images. */
export async function* readPdf(bytes: Uint8Array): AsyncGenerator<Block> {
  const pdf = await open(bytes);
  for (let number = 1; number <= pdf.numPages; number++) {
    const page = await pdf.getPage(number);
    const { items } = await page.getTextContent();
    const printed = joinPieces(items.filter((item) => 'str' in item)).trim();
    const added = (await page.getAnnotations()).map(showAnnotation).filter(Boolean);
    page.cleanup();
    const heading = `## Page ${number} of ${pdf.numPages}`;
    const text = [heading, printed || '(no text, only a picture)', ...added].join('\n');
    yield printed ? text : { text, render: () => renderPage(pdf, number) };
  }
}

const renderPage = (pdf: Pdf, number: number): Promise<Uint8Array> =>
  renderPageAsImage(pdf, number, {
    canvasImport: () => import('@napi-rs/canvas'),
    height: imageHeight,
    format: 'jpeg',
    quality: 0.85,
  });

/** What somebody has filled into a form or written onto a page is no part of the page's text. */
interface Annotation {
  subtype?: string;
  contentsObj?: { str?: string };
  fieldName?: string;
  /** The field's description. Many forms number their fields instead of naming them. */
  alternativeText?: string;
  fieldValue?: string | string[] | null;
  checkBox?: boolean;
  radioButton?: boolean;
  exportValue?: string;
  buttonValue?: string;
}

function showAnnotation(annotation: Annotation): string {
  const { contentsObj, fieldName, alternativeText, fieldValue } = annotation;
  // The window of a note repeats its text.
  if (annotation.subtype === 'Popup') return '';
  if (!fieldName) return contentsObj?.str ? `[note] ${contentsObj.str}` : '';
  let value = [fieldValue ?? []].flat().join(', ');
  if (annotation.checkBox) value = value === annotation.exportValue ? 'ticked' : 'not ticked';
  if (annotation.radioButton && value !== annotation.buttonValue) value = '';
  return value && `[field] ${alternativeText || fieldName}: ${value}`;
}

interface Piece {
  str: string;
  width: number;
  height: number;
  hasEOL: boolean;
}

/** A gap wider than the letters are high separates the columns of a table. */
function joinPieces(pieces: Piece[]): string {
  let letterHeight = 0;
  let text = '';
  for (const { str, width, height, hasEOL } of pieces) {
    letterHeight = height || letterHeight;
    text += str === ' ' && width > letterHeight ? '\t' : str;
    if (hasEOL) text += '\n';
  }
  return text;
}

async function open(bytes: Uint8Array) {
  try {
    return await getDocumentProxy(bytes, {
      cMapUrl: `${fileURLToPath(encodings)}/`,
      useSystemFonts: true,
      verbosity: 0,
    });
  } catch (error) {
    if ((error as Error).name === 'PasswordException') {
      throw new Error('it is protected by a password');
    }
    throw new Error(`it is damaged or no PDF file (${messageOf(error)})`);
  }
}
