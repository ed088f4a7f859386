import { fileURLToPath } from 'node:url';
import { getDocumentProxy } from 'unpdf';
import { messageOf } from '../message-of.ts';

/** Many Chinese and Japanese files name their character encoding without including it. */
const encodings = new URL('../../../../node_modules/pdfjs-dist/cmaps', import.meta.url);

export async function* readPdf(bytes: Uint8Array): AsyncGenerator<string> {
  const pdf = await open(bytes);
  let hasText = false;
  for (let number = 1; number <= pdf.numPages; number++) {
    const page = await pdf.getPage(number);
    const { items } = await page.getTextContent();
    const text = [
      joinPieces(items.filter((item) => 'str' in item)).trim(),
      ...(await page.getAnnotations()).map(showAnnotation),
    ]
      .filter(Boolean)
      .join('\n');
    page.cleanup();
    hasText ||= text !== '';
    yield `## Page ${number} of ${pdf.numPages}\n${text || '(no text)'}`;
  }
  if (!hasText) throw new Error('it has no text, only images, and is probably a scan');
}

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
