// The thread that parses one document. See `read-document.ts`.
import { readFile } from 'node:fs/promises';
import { parentPort, workerData } from 'node:worker_threads';
import { messageOf } from '@kivostrell/node-kit/message-of';
import { OfficeFile } from './office-file.ts';
import { isOpenDocument, readOpenDocument } from './open-document.ts';
import type { Block, DocumentReply, DocumentRequest } from './read-document.ts';
import type { DocumentReader } from './readers.ts';
import { readSheets } from './spreadsheet.ts';
import { readSlides, readWord } from './text-documents.ts';

type Blocks = AsyncIterable<Block> | Iterable<Block>;

const maxReplyLength = 60_000;
/** The model is sent only a few images at a time. */
const maxImages = 5;
/** A slow computer shows fewer, within the time limit of `read-document.ts`. */
const maxRenderingMs = 20_000;

const office = (readParts: (file: OfficeFile) => Blocks) => async (bytes: Buffer) => {
  const file = new OfficeFile(bytes);
  return isOpenDocument(file) ? readOpenDocument(file) : readParts(file);
};

const parsers: Record<DocumentReader, (bytes: Buffer) => Promise<Blocks>> = {
  read_pdf: async (bytes) => (await import('./pdf.ts')).readPdf(bytes),
  read_docx: office(readWord),
  read_xlsx: office(readSheets),
  read_pptx: office(readSlides),
};

async function read({ reader, absolutePath, offset }: DocumentRequest): Promise<DocumentReply> {
  const bytes = await readFile(absolutePath);
  const blocks = await parsers[reader](bytes);
  const shown: string[] = [];
  const images: string[] = [];
  const reply = (end = '') => ({ text: shown.join('\n') + end, images });
  const cutAt = (line: number) => reply(`\n… cut here. Go on with offset ${line}.`);
  let length = 0;
  let lineNumber = 0;
  // Blocks are parsed as they are needed, so a long document costs no more than what is shown.
  for await (const block of blocks) {
    let { text, render = undefined } = typeof block === 'string' ? { text: block } : block;
    if (render && lineNumber + 1 >= offset) {
      const isLate = images.length > 0 && performance.now() > maxRenderingMs;
      if (images.length === maxImages || isLate) return cutAt(lineNumber + 1);
      try {
        images.push(Buffer.from(await render()).toString('base64'));
      } catch {
        // The rest can still be read. No line of its own: a later call counts them without this image.
        text += ' (too large or damaged to be seen as an image)';
      }
    }
    for (const line of text.split('\n')) {
      lineNumber++;
      if (lineNumber < offset) continue;
      if (shown.length > 0 && length + line.length > maxReplyLength) {
        return cutAt(lineNumber);
      }
      shown.push(line.slice(0, maxReplyLength));
      length += line.length + 1;
    }
  }
  if (shown.some(Boolean)) return reply();
  return reply(offset > 1 ? `There are only ${lineNumber} lines.` : '(empty)');
}

const result = await read(workerData).catch((error) => ({ error: messageOf(error) }));
parentPort?.postMessage(result satisfies DocumentReply);
