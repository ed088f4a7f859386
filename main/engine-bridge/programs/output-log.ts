import { StringDecoder } from 'node:string_decoder';

const longestBytes = 4 * 1024 * 1024;

/** The last 4 MiB that a stream has said, and how much of it has been handed out. */
export class OutputLog {
  readonly #decoder = new StringDecoder('utf8');
  #pieces: { text: string; bytes: number }[] = [];
  #keptBytes = 0;
  /** Characters since the beginning, those that are no longer kept included. */
  #saidLength = 0;
  #takenLength = 0;

  append(bytes: Buffer): void {
    const text = this.#decoder.write(bytes);
    this.#pieces.push({ text, bytes: bytes.length });
    this.#saidLength += text.length;
    this.#keptBytes += bytes.length;
    while (this.#keptBytes > longestBytes) this.#keptBytes -= this.#pieces.shift()?.bytes ?? 0;
  }

  get text(): string {
    return this.#pieces.map(({ text }) => text).join('');
  }

  /** What came since the last call, as far as it is still there. */
  takeNew(): string {
    const text = this.text;
    const firstKept = this.#saidLength - text.length;
    const fresh = text.slice(Math.max(0, this.#takenLength - firstKept));
    this.#takenLength = this.#saidLength;
    return fresh;
  }
}
