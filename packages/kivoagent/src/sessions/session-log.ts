// One session on disk: a line for every message, and now and then a line that says what the model
// gets to see in place of everything before it. Only the part from there on is ever in memory.
import { copyFileSync, existsSync, statSync } from 'node:fs';
import { appendFile, open } from 'node:fs/promises';
import type { LanguageModelV4Message } from '@ai-sdk/provider';
import { asideName, writeWhole } from '../files/whole-file.ts';

export type Message = Exclude<LanguageModelV4Message, { role: 'system' }>;

type Line =
  | { kind: 'session'; sessionId: string; created: string }
  | { kind: 'message'; at: string; message: Message; partial?: true }
  | { kind: 'context'; messages: Message[] };

export type StoredMessage = Extract<Line, { kind: 'message' }>;

const header = (sessionId: string) =>
  `${JSON.stringify({ kind: 'session', sessionId, created: new Date().toISOString() })}\n`;

export const startLog = (path: string, sessionId: string) => writeWhole(path, header(sessionId));

/** Adds messages in one write. */
export async function appendMessages(path: string, messages: Message[], partial = false) {
  const at = new Date().toISOString();
  const lines = messages.map((message) =>
    JSON.stringify({ kind: 'message', at, message, ...(partial && { partial }) }),
  );
  await appendFile(path, `${lines.join('\n')}\n`);
}

/** From now on the model sees these messages first. Returns where the line begins. */
export async function appendContext(path: string, messages: Message[]): Promise<number> {
  const start = existsSync(path) ? statSync(path).size : 0;
  await appendFile(path, `${JSON.stringify({ kind: 'context', messages })}\n`);
  return start;
}

/** What the model sees of a session. `contextAt` is where its last context line begins. */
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

/** Everything that was ever said. */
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
  // A power cut can leave half a line; the whole file goes aside and the good lines stay.
  if (damaged > 0 && start === 0) {
    copyFileSync(path, asideName(path));
    const kept = lines
      .filter((line) => line.kind !== 'session')
      .map((line) => JSON.stringify(line));
    writeWhole(path, header(sessionId) + kept.map((line) => `${line}\n`).join(''));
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
