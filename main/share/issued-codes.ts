// The shortcodes that the relay may still hold. Shares end with the desktop, but the relay does not
// know that, so the next start revokes what is listed here.
import { readFileSync, writeFileSync } from 'node:fs';
import { messageOf } from '../../contracts/message-of.ts';

export class IssuedCodes {
  readonly #file: string;
  readonly #codes: Set<string>;

  constructor(file: string) {
    this.#file = file;
    this.#codes = new Set(readCodes(file));
  }

  list(): string[] {
    return [...this.#codes];
  }

  add(shortcode: string): void {
    this.#codes.add(shortcode);
    this.#save();
  }

  delete(shortcode: string): void {
    if (this.#codes.delete(shortcode)) this.#save();
  }

  // A lost entry only leaves a dead link at the relay: the file server checks each request's code.
  #save(): void {
    try {
      writeFileSync(this.#file, this.list().join('\n'), { mode: 0o600 });
    } catch (error) {
      console.warn('[share-host] cannot record the issued links:', messageOf(error));
    }
  }
}

function readCodes(file: string): string[] {
  try {
    return readFileSync(file, 'utf8').match(/^[\w-]{12}$/gm) ?? [];
  } catch {
    return [];
  }
}
