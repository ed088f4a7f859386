// A session's JSONL log: one line per message. A context line replaces everything before it in the
// model's view, so a run only loads the log from the last context line on.
import { copyFileSync, existsSync, statSync } from 'node:fs';
import { appendFile, open } from 'node:fs/promises';
import type { LanguageModelV4Message } from '@ai-sdk/provider';
import { asideName, reportDamage, writeAtomic } from '../files/atomic-file.ts';

export type Message = Exclude<LanguageModelV4Message, { role: 'system' }>;

type Line =
  | { kind: 'session'; sessionId: string; created: string }
  | { kind: 'message'; at: string; message: Message; partial?: true }
  | { kind: 'context'; messages: Message[] };

export type StoredMessage = Extract<Line, { kind: 'message' }>;

const header = (sessionId: string) =>
  `${JSON.stringify({ kind: 'session', sessionId, created: new Date().toISOString() })}\n`;

export const startLog = (path: string, sessionId: string) => writeAtomic(path, header(sessionId));

/** Adds messages in one write. */
export async function appendMessages(path: string, messages: Message[], partial = false) {
  const at = new Date().toISOString();
  const lines = messages.map((message) =>
    JSON.stringify({ kind: 'message', at, message, ...(partial && { partial }) }),
  );
  await appendFile(path, `${lines.join('\n')}\n`);
}

/** Appends a context line and returns its byte offset. */
export async function appendContext(path: string, messages: Message[]): Promise<number> {
  const start = existsSync(path) ? statSync(path).size : 0;
  await appendFile(path, `${JSON.stringify({ kind: 'context', messages })}\n`);
  return start;
}

/** Reads the messages that the model sees. `contextAt` is the offset of the last context line. */
export async function readContext(path: string, sessionId: string, contextAt = 0) {
  const { lines, wasDamaged } = await readLines(path, sessionId, contextAt);
  if (contextAt > 0 && (wasDamaged || lines[0]?.kind !== 'context')) {
    const whole = await readLines(path, sessionId, 0);
    return { messages: contextOf(whole.lines), wasDamaged: whole.wasDamaged };
  }
  return { messages: contextOf(lines), wasDamaged };
}

function contextOf(lines: Line[]): Message[] {
  let messages: Message[] = [];
  for (const line of lines) {
    if (line.kind === 'context') messages = [...line.messages];
    if (line.kind === 'message') messages.push(line.message);
  }
  return messages;
}

/** Reads all messages, including those replaced by compaction. */
export async function readHistory(path: string, sessionId: string): Promise<StoredMessage[]> {
  const { lines } = await readLines(path, sessionId, 0);
  return lines.filter((line) => line.kind === 'message');
}

async function readLines(path: string, sessionId: string, start: number) {
  if (!existsSync(path)) return { lines: [], wasDamaged: false };
  const texts = (await readFrom(path, start)).split('\n');
  const lines: Line[] = [];
  let damaged = texts.pop() === '' ? 0 : 1;
  for (const text of texts) {
    try {
      lines.push(JSON.parse(text));
    } catch {
      damaged += 1;
    }
  }
  // A crash can leave a partial line. Back up the file and rewrite it with the valid lines.
  if (damaged > 0 && start === 0) {
    const copyPath = asideName(path);
    copyFileSync(path, copyPath);
    reportDamage(path, copyPath);
    const kept = lines
      .filter((line) => line.kind !== 'session')
      .map((line) => JSON.stringify(line));
    writeAtomic(path, header(sessionId) + kept.map((line) => `${line}\n`).join(''));
  }
  return { lines, wasDamaged: damaged > 0 };
}

async function readFrom(path: string, start: number): Promise<string> {
  const file = await open(path);
  try {
    const { size } = await file.stat();
    if (start >= size) return '';
    const bytes = Buffer.alloc(size - start);
    let filled = 0;
    while (filled < bytes.length) {
      const { bytesRead } = await file.read(bytes, filled, bytes.length - filled, start + filled);
      if (bytesRead === 0) break;
      filled += bytesRead;
    }
    return bytes.toString('utf8', 0, filled);
  } finally {
    await file.close();
  }
}
