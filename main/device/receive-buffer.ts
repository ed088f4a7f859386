const maxBufferBytes = 1024 * 1024;
/** Counted for each entry at least, so that a flood of empty ones is bounded too. */
const minEntryBytes = 16;

/** What has arrived and waits for the page to poll. */
export class ReceiveBuffer<T> {
  #entries: { entry: T; size: number }[] = [];
  #size = 0;

  get isFull(): boolean {
    return this.#size >= maxBufferBytes;
  }

  /** For streams, whose source must pause while the buffer is full. */
  append(entry: T, bytes: number): void {
    const size = Math.max(bytes, minEntryBytes);
    this.#entries.push({ entry, size });
    this.#size += size;
  }

  appendDroppingOldest(entry: T, bytes: number): void {
    while (
      this.#entries.length > 0 &&
      this.#size + Math.max(bytes, minEntryBytes) > maxBufferBytes
    ) {
      this.#size -= this.#entries.shift()?.size ?? 0;
    }
    this.append(entry, bytes);
  }

  drain(): T[] {
    this.#size = 0;
    return this.#entries.splice(0).map(({ entry }) => entry);
  }
}
