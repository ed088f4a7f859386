// The tools that read documents as text, and what each of them reads. Pages import this list.

export const documentReaders = {
  read_pdf: 'a PDF file',
  read_docx: 'a Word or OpenDocument text (.docx, .odt)',
  read_xlsx: 'an Excel or OpenDocument spreadsheet (.xlsx, .ods)',
  read_pptx: 'a PowerPoint or OpenDocument presentation (.pptx, .odp)',
};
export type DocumentReader = keyof typeof documentReaders;

export const DOCUMENT_TOOLS = Object.keys(documentReaders) as DocumentReader[];
