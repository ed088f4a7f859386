import { createHmac, timingSafeEqual } from 'node:crypto';
import { existsSync, readFileSync } from 'node:fs';
import { replaceFileSync } from '@kivostrell/node-kit/atomic-write';

export const sign = (key: Buffer, text: string) =>
  createHmac('sha256', key).update(text).digest('hex');

/** A list of records on disk. A file that fails its check counts as empty until the next write. */
export class SignedFile<T> {
  readonly #path: string;
  readonly #key: Buffer;
  #records: readonly T[];

  constructor(path: string, key: Buffer, onTampered: () => void) {
    this.#path = path;
    this.#key = key;
    const records = existsSync(path) ? this.#readVerified() : [];
    if (!records) onTampered();
    this.#records = records ?? [];
  }

  get records(): readonly T[] {
    return this.#records;
  }

  /** The signature covers members in file order, so records are never re-sorted. */
  write(payload: readonly T[]): void {
    this.#records = payload;
    const hmac = sign(this.#key, JSON.stringify(payload));
    replaceFileSync(this.#path, JSON.stringify({ version: 1, hmac, payload }, null, 2));
  }

  /** Whether there was one. */
  remove(isUnwanted: (record: T) => boolean): boolean {
    const kept = this.#records.filter((record) => !isUnwanted(record));
    const isChanged = kept.length < this.#records.length;
    if (isChanged) this.write(kept);
    return isChanged;
  }

  #readVerified(): T[] | undefined {
    try {
      const { version, hmac, payload } = JSON.parse(readFileSync(this.#path, 'utf8'));
      if (version !== 1 || !Array.isArray(payload) || typeof hmac !== 'string') return undefined;
      const expected = Buffer.from(sign(this.#key, JSON.stringify(payload)), 'hex');
      return timingSafeEqual(Buffer.from(hmac, 'hex'), expected) ? payload : undefined;
    } catch {
      return undefined;
    }
  }
}
