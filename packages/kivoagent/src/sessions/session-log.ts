// A session's JSONL log: one line per message. A context line replaces everything before it in the
// model's view, so a run only loads the log from the last context line on.
import {
  closeSync,
  createReadStream,
  existsSync,
  openSync,
  readSync,
  rmSync,
  statSync,
} from 'node:fs';
import { copyFile } from 'node:fs/promises';
import type { LanguageModelV4Message } from '@ai-sdk/provider';
import { atomicWrite } from '@kivostrell/node-kit/atomic-write';
import { damagedCopyPath } from '@kivostrell/node-kit/damaged-file';
import { appendLine } from '@kivostrell/node-kit/json-lines';
import { reportDamage, writePrivate } from '../files/state-file.ts';
import { storeImages } from './stored-images.ts';

export type Message = Exclude<LanguageModelV4Message, { role: 'system' }>;

type Line =
  | { kind: 'session'; sessionId: string; created: string }
  | { kind: 'message'; at: string; message: Message; partial?: true }
  | { kind: 'context'; messages: Message[] }
  /** A piece of an answer. It only counts if the answer itself does not follow. */
  | { kind: 'streamed'; at: string; text: string };

export type StoredMessage = Extract<Line, { kind: 'message' }>;

const header = (sessionId: string) =>
  `${JSON.stringify({ kind: 'session', sessionId, created: new Date().toISOString() })}\n`;

export const imagesFolderOf = (path: string) => path.replace(/(\.jsonl)?$/, '.images');
export const logOf = (imagesFolder: string) => imagesFolder.replace(/\.images$/, '.jsonl');

/**
 * As the file tools find it, since apps could learn a whole path. Empty outside of the workspace, where the app
 * builder's agent keeps its conversations and may not read.
 */
export function inWorkspace(path: string): string {
  const name = path.replaceAll('\\', '/');
  const start = name.lastIndexOf('/sessions/');
  return start < 0 ? '' : name.slice(start + 1);
}

export function startLog(path: string, sessionId: string): void {
  writePrivate(path, header(sessionId));
  rmSync(imagesFolderOf(path), { recursive: true, force: true });
}

export function deleteLog(path: string): void {
  rmSync(path, { force: true });
  rmSync(imagesFolderOf(path), { recursive: true, force: true });
}

/** Adds messages in one write, and returns them as they are stored. */
export async function appendMessages(path: string, messages: readonly Message[], partial = false) {
  const at = new Date().toISOString();
  const stored = await storeImages(imagesFolderOf(path), messages);
  const lines = stored.map((message) =>
    JSON.stringify({ kind: 'message', at, message, ...(partial && { partial }) }),
  );
  appendLine(path, lines.join('\n'));
  return stored;
}

/** Synchronous, so that the piece stands before the answer. */
export function appendStreamed(path: string, text: string): void {
  const line: Line = { kind: 'streamed', at: new Date().toISOString(), text };
  appendLine(path, JSON.stringify(line));
}

/** Appends a context line. `contextAt` is its byte offset, `stored` are the messages in it. */
export async function appendContext(path: string, messages: readonly Message[]) {
  const stored = await storeImages(imagesFolderOf(path), messages);
  const contextAt = existsSync(path) ? statSync(path).size : 0;
  appendLine(path, JSON.stringify({ kind: 'context', messages: stored }));
  return { contextAt, stored };
}

/** Reads the messages that the model sees. `contextAt` is the offset of the last context line. */
export async function readContext(
  path: string,
  sessionId: string,
  contextAt = 0,
): Promise<{ messages: Message[]; wasDamaged: boolean }> {
  if (!existsSync(path)) return { messages: [], wasDamaged: false };
  let messages: Message[] | undefined = contextAt > 0 ? undefined : [];
  let wasDamaged = false;
  for await (const line of withCutOffAnswers(readLines(path, contextAt))) {
    if (line?.kind === 'context') messages = [...line.messages];
    else if (line?.kind === 'message') messages?.push(line.message);
    wasDamaged ||= !line;
    if (!messages) break;
  }
  if (contextAt > 0 && (!messages || wasDamaged)) return readContext(path, sessionId);
  if (wasDamaged) await repair(path, sessionId);
  return { messages: messages ?? [], wasDamaged };
}

/** Reads all messages, including those replaced by compaction. */
export async function* readHistory(path: string): AsyncGenerator<StoredMessage> {
  const lines = withCutOffAnswers(readLines(path));
  for await (const line of lines) if (line?.kind === 'message') yield line;
}

/** Turns what was streamed of an answer into a message, if the program was killed before its end. */
async function* withCutOffAnswers(lines: AsyncIterable<Line | undefined>) {
  let text = '';
  let at = '';
  const cutOff = (): StoredMessage => {
    const message: Message = { role: 'assistant', content: [{ type: 'text', text }] };
    return { kind: 'message', at, message, partial: true };
  };
  for await (const line of lines) {
    if (line?.kind === 'streamed') {
      text += line.text;
      at = line.at;
      continue;
    }
    const isWhole =
      line?.kind === 'context' || (line?.kind === 'message' && line.message.role === 'assistant');
    if (text && !isWhole) yield cutOff();
    text = '';
    yield line;
  }
  if (text) yield cutOff();
}

/** The log's first lines, as far as 64 KB hold them whole. */
export function readStart(path: string): Line[] {
  const bytes = Buffer.alloc(64 * 1024);
  const file = openSync(path, 'r');
  try {
    const lines = bytes.toString('utf8', 0, readSync(file, bytes)).split('\n');
    return lines.slice(0, -1).flatMap((line) => parseLine(line) ?? []);
  } finally {
    closeSync(file);
  }
}

/** Keeps a copy of the file, and rewrites it with the lines that can be read. */
async function repair(path: string, sessionId: string): Promise<void> {
  const copyPath = damagedCopyPath(path);
  await copyFile(path, copyPath);
  reportDamage(path, copyPath);
  const content = async function* () {
    yield header(sessionId);
    for await (const line of readLines(copyPath)) {
      if (line && line.kind !== 'session') yield `${JSON.stringify(line)}\n`;
    }
  };
  await atomicWrite(path, content(), { mode: 0o600 });
}

/** Undefined stands for a damaged line. A crash can also leave a last one without an end. */
async function* readLines(path: string, start = 0): AsyncGenerator<Line | undefined> {
  for await (const bytes of readByLine(path, start)) {
    yield bytes.at(-1) === lineEnd ? parseLine(`${bytes}`) : undefined;
  }
}

function parseLine(text: string): Line | undefined {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

const lineEnd = 10;

/** Each line with its end. The file may be larger than the longest string. */
async function* readByLine(path: string, start: number): AsyncGenerator<Buffer> {
  let begun: Buffer[] = [];
  for await (const chunk of createReadStream(path, { start, highWaterMark: 2 ** 20 })) {
    let from = 0;
    for (let end = chunk.indexOf(lineEnd); end >= 0; end = chunk.indexOf(lineEnd, from)) {
      yield Buffer.concat([...begun, chunk.subarray(from, end + 1)]);
      begun = [];
      from = end + 1;
    }
    if (from < chunk.length) begun.push(chunk.subarray(from));
  }
  if (begun.length > 0) yield Buffer.concat(begun);
}
