// Tools that read office documents and PDF files as text. Each agent applies its own path rules.
import { existsSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { z } from 'zod';
import { readDocument } from '../documents/read-document.ts';
import { DOCUMENT_TOOLS, documentReaders } from '../documents/readers.ts';
import { findReadProblem } from './file-operations.ts';
import { type BaseCall, defineTool, type EngineTool, failed, type ToolReply } from './tool.ts';

const maxFileBytes = 100_000_000;

/** Undefined if none of them is open. */
export function describeOpen(paths: readonly string[]): string | undefined {
  const names = new Set(paths.filter(isOpenElsewhere).map((path) => basename(path)));
  if (names.size === 0) return undefined;
  return `(The user seems to have ${[...names].join(', ')} open. Before you change it, ask them to save and close it: else one of you writes over the other.)`;
}

/** Office programs put a small file beside each document that they have open. A crash leaves it there. */
export function isOpenElsewhere(path: string): boolean {
  const name = basename(path);
  // Word replaces the first one or two letters of longer names.
  const marks = [`.~lock.${name}#`, ...[0, 1, 2].map((start) => `~$${name.slice(start)}`)];
  return marks.some((mark) => existsSync(join(dirname(path), mark)));
}

/** `open` returns the absolute path, or the reply to a call that may not read it. */
export const createDocumentTools = <Call extends BaseCall>(
  open: (path: string, call: Call) => Promise<string | Exclude<ToolReply, string>>,
): EngineTool<Call>[] =>
  DOCUMENT_TOOLS.map((reader) =>
    defineTool({
      name: reader,
      description: `Reads the text of ${documentReaders[reader]}.`,
      phase: 'reading',
      input: z.object({
        path: z.string(),
        offset: z.int().min(1).default(1).describe('The first line of the text, from 1.'),
      }),
      async run({ path, offset }, call: Call) {
        const absolutePath = await open(path, call);
        if (typeof absolutePath !== 'string') return absolutePath;
        const problem = findReadProblem(absolutePath, path, maxFileBytes);
        if (problem) return failed(problem);
        const reply = await readDocument({ reader, absolutePath, offset }, call.signal);
        if ('error' in reply) return failed(`${path} cannot be read: ${reply.error}.`);
        const { text, images } = reply;
        const openNote = describeOpen([absolutePath]);
        const content = openNote ? `${openNote}\n${text}` : text;
        return { content, images: images.map((data) => ({ mediaType: 'image/jpeg', data })) };
      },
    }),
  );
