// The thread that parses one document. See `read-document.ts`.
import { readFile } from 'node:fs/promises';
import { parentPort, workerData } from 'node:worker_threads';
import { messageOf } from '../message-of.ts';
import { OfficeFile } from './office-file.ts';
import type { DocumentKind, DocumentReply, DocumentRequest } from './read-document.ts';
import { readSheets } from './spreadsheet.ts';
import { readSlides, readWord } from './text-documents.ts';

type Blocks = AsyncIterable<string> | Iterable<string>;

const maxReplyLength = 60_000;

const parsers: Record<DocumentKind, (bytes: Buffer) => Promise<Blocks>> = {
  pdf: async (bytes) => (await import('./pdf.ts')).readPdf(bytes),
  docx: async (bytes) => readWord(new OfficeFile(bytes)),
  xlsx: async (bytes) => readSheets(new OfficeFile(bytes)),
  pptx: async (bytes) => readSlides(new OfficeFile(bytes)),
};

async function read({ kind, absolutePath, offset }: DocumentRequest): Promise<string> {
  const bytes = await readFile(absolutePath);
  const blocks = await parsers[kind](bytes);
  const shown: string[] = [];
  let length = 0;
  let lineNumber = 0;
  // Blocks are parsed as they are needed, so a long document costs no more than what is shown.
  for await (const block of blocks) {
    for (const line of block.split('\n')) {
      lineNumber++;
      if (lineNumber < offset) continue;
      if (shown.length > 0 && length + line.length > maxReplyLength) {
        return `${shown.join('\n')}\n… cut here. Go on with offset ${lineNumber}.`;
      }
      shown.push(line.slice(0, maxReplyLength));
      length += line.length + 1;
    }
  }
  return shown.join('\n') || (offset > 1 ? `There are only ${lineNumber} lines.` : '(empty)');
}

const reply: DocumentReply = await read(workerData).then(
  (text) => ({ text }),
  (error) => ({ error: messageOf(error) }),
);
parentPort?.postMessage(reply);
