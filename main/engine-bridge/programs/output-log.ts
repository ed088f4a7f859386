import { StringDecoder } from 'node:string_decoder';

const maxBufferedBytes = 4 * 1024 * 1024;

/** Buffers the last 4 MiB of a stream's output and tracks how much has been read. */
export class OutputLog {
  readonly #decoder = new StringDecoder('utf8');
  #pieces: { text: string; bytes: number }[] = [];
  #keptBytes = 0;
  /** The total number of characters received, including those already dropped. */
  #totalLength = 0;
  #takenLength = 0;

  append(bytes: Buffer): void {
    const text = this.#decoder.write(bytes);
    this.#pieces.push({ text, bytes: bytes.length });
    this.#totalLength += text.length;
    this.#keptBytes += bytes.length;
    while (this.#keptBytes > maxBufferedBytes) this.#keptBytes -= this.#pieces.shift()?.bytes ?? 0;
  }

  get text(): string {
    return this.#pieces.map(({ text }) => text).join('');
  }

  /** The output since the last call, as far as it is still buffered. */
  takeNew(): string {
    const text = this.text;
    const firstKept = this.#totalLength - text.length;
    const fresh = text.slice(Math.max(0, this.#takenLength - firstKept));
    this.#takenLength = this.#totalLength;
    return fresh;
  }
}
