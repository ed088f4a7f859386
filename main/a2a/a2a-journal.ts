import { existsSync, readFileSync } from 'node:fs';
import { appendJsonLine } from '@kivostrell/node-kit/json-lines';
import type { A2AEvent } from '../../contracts/a2a/records.ts';
import { isA2AEvent } from './schemas.ts';

/** Every event of the bus as one JSON line. The file only grows. */
export class A2AJournal {
  readonly #path: string;

  constructor(path: string) {
    this.#path = path;
  }

  append(event: A2AEvent): void {
    appendJsonLine(this.#path, event);
  }

  /** A damaged line reads as a status event of a message that doesn't exist. */
  readAll(): A2AEvent[] {
    if (!existsSync(this.#path)) return [];
    const lines = readFileSync(this.#path, 'utf8').split('\n');
    return lines.filter((line) => line.trim()).map(parseLine);
  }
}

function parseLine(line: string): A2AEvent {
  try {
    const value: unknown = JSON.parse(line);
    if (isA2AEvent(value)) return value;
  } catch {
    // Cut off by a crash.
  }
  return { type: 'status', messageId: 'journal-corrupt-line', status: 'failed', at: Date.now() };
}
