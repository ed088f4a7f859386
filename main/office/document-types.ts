import { extname } from 'node:path';

const openXml = 'application/vnd.openxmlformats-officedocument';
const openDocument = 'application/vnd.oasis.opendocument';

/** In order of precedence. `mimeType` recognizes a type that the caller has given. */
const kinds = [
  {
    documentType: 'word',
    mimeType: /wordprocessing/,
    extensions: new Map([
      ['.docx', `${openXml}.wordprocessingml.document`],
      ['.doc', 'application/msword'],
      ['.odt', `${openDocument}.text`],
      ['.rtf', 'application/rtf'],
      ['.txt', 'text/plain'],
    ]),
  },
  {
    documentType: 'cell',
    mimeType: /spreadsheet/,
    extensions: new Map([
      ['.xlsx', `${openXml}.spreadsheetml.sheet`],
      ['.xls', 'application/vnd.ms-excel'],
      ['.ods', `${openDocument}.spreadsheet`],
      ['.csv', 'text/csv'],
    ]),
  },
  {
    documentType: 'slide',
    mimeType: /presentation/,
    extensions: new Map([
      ['.pptx', `${openXml}.presentationml.presentation`],
      ['.ppt', 'application/vnd.ms-powerpoint'],
      ['.odp', `${openDocument}.presentation`],
    ]),
  },
  {
    documentType: 'pdf',
    mimeType: /^application\/pdf$/,
    extensions: new Map([['.pdf', 'application/pdf']]),
  },
] as const;

const mimeTypeOfExtension = new Map(kinds.flatMap(({ extensions }) => [...extensions]));

export const extensionOf = (name: string) => extname(name).toLowerCase();

export const isDocumentName = (name: string) => mimeTypeOfExtension.has(extensionOf(name));

export function safeName(name = ''): string {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: file names must not contain them
  const cleaned = name.replace(/[/\\:*?"<>|\x00-\x1f]/g, '_').replace(/\s+/g, ' ');
  // "." and ".." would name a folder.
  return cleaned.trim().replace(/^\.{0,2}$/, 'document.bin');
}

export function describeDocument(
  name: string,
  given: { mimeType?: string | undefined; fileType?: string | undefined },
) {
  const extension = extensionOf(name);
  const mimeType =
    given.mimeType || mimeTypeOfExtension.get(extension) || 'application/octet-stream';
  const kind = kinds.find((one) => one.extensions.has(extension) || one.mimeType.test(mimeType));
  const isSupported = isDocumentName(name);
  return {
    name,
    mimeType,
    fileType: (given.fileType || extension.slice(1) || 'bin').toLowerCase(),
    documentType: kind?.documentType ?? 'unknown',
    status: !isSupported ? 'unsupported' : extension === '.pdf' ? 'pdf-ready' : 'ready',
    blockedReason: isSupported ? null : `Unsupported file type: ${extension || '(none)'}`,
  } as const;
}
