// The evidence of one debug run: a file for each value, and a sidecar with its metadata.
import { createHash, randomUUID } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import {
  classifyRefSize,
  type FetchedRef,
  type FetchRefOptions,
  REF_ID_RE,
  type Ref,
  type RefEnvelope,
  validateRefEnvelope,
} from '../../contracts/debug/refs.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { clampInt } from './limits.ts';
import { cutToBytes, jsonBytes } from './utf8.ts';

/** Fits into one tool result of the agent. */
export const MAX_FETCH_BYTES = 20_000;
const MAX_ARRAY_SLICE = 200;
const MAX_LIST_OFFSET = 1_000_000;
const PREVIEW_CHARS = 200;
const SIDECAR_ENDING = '.meta.json';

export type StoredEnvelope = RefEnvelope & { ref: Ref };

export class RefStore {
  readonly folder: string;
  readonly #refs = new Map<string, Ref>();

  constructor(folder: string) {
    this.folder = folder;
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    for (const name of readdirSync(folder)) {
      if (name.endsWith(SIDECAR_ENDING)) this.#restore(name.slice(0, -SIDECAR_ENDING.length));
    }
  }

  store(value: unknown, type: string, ttlMs?: number): StoredEnvelope {
    let text: string;
    try {
      text = JSON.stringify(value ?? null);
    } catch (error) {
      throw new Error(`RefStore serialize failed: ${messageOf(error)}`);
    }
    const ref = this.#write(text, type, ttlMs);
    if (classifyRefSize(ref.bytes) === 'INLINE') return { inline: value, ref };
    return { ref, truncated: true, preview: `${text.slice(0, PREVIEW_CHARS)}…` };
  }

  storeScreenshot(dataUrl: string, ttlMs?: number): StoredEnvelope {
    const ref = this.#write(dataUrl, 'screenshot', ttlMs);
    return { ref, truncated: true, preview: `[screenshot ${Math.round(ref.bytes / 1024)} KB]` };
  }

  list(): Ref[] {
    return [...this.#refs.values()];
  }

  fetch(id: string, options: FetchRefOptions = {}): FetchedRef | { ok: false; error: string } {
    const ref = this.#refs.get(id);
    if (!ref) return { ok: false, error: `Ref "${id}" not found` };
    if (Date.now() > (ref.expires_at ?? Infinity))
      return { ok: false, error: `Ref "${id}" has expired` };
    let text: string;
    try {
      text = readFileSync(this.#dataFile(ref), 'utf8');
    } catch (error) {
      return { ok: false, error: `Failed to read ref: ${messageOf(error)}` };
    }
    const value = parseOrKeep(text);
    if (Array.isArray(value)) return sliceList(value, options);
    const offset = clampInt(options.slice?.offset, 0, 0, text.length);
    if (offset === 0 && Buffer.byteLength(text) <= MAX_FETCH_BYTES)
      return { ok: true, data: value, hasMore: false };
    const rest = text.slice(offset);
    const data = cutToBytes(rest, MAX_FETCH_BYTES);
    return { ok: true, data, hasMore: data !== rest };
  }

  #dataFile({ id, type }: Ref): string {
    return join(this.folder, `${id}.${type === 'screenshot' ? 'txt' : 'json'}`);
  }

  #write(text: string, type: string, ttlMs: number | undefined): Ref {
    const ref: Ref = {
      id: `${type}_${randomUUID().slice(0, 8)}`,
      type,
      bytes: Buffer.byteLength(text),
      sha256: createHash('sha256').update(text).digest('hex'),
      ...(ttlMs ? { expires_at: Date.now() + ttlMs } : {}),
    };
    writeFileSync(this.#dataFile(ref), text);
    this.#refs.set(ref.id, ref);
    try {
      writeFileSync(join(this.folder, ref.id + SIDECAR_ENDING), JSON.stringify(ref));
    } catch {
      // The ref still works until the process ends.
    }
    return ref;
  }

  #restore(id: string): void {
    if (!REF_ID_RE.test(id)) return;
    try {
      const ref: Ref = JSON.parse(readFileSync(join(this.folder, id + SIDECAR_ENDING), 'utf8'));
      const isValid = validateRefEnvelope({ ref }).length === 0;
      const matchesId = ref.id === id && ref.type === id.slice(0, id.lastIndexOf('_'));
      if (isValid && matchesId && existsSync(this.#dataFile(ref))) this.#refs.set(id, ref);
    } catch {
      // A damaged sidecar only loses its own ref.
    }
  }
}

function parseOrKeep(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return text;
  }
}

function sliceList(list: unknown[], { slice, query }: FetchRefOptions): FetchedRef {
  const needle = typeof query?.contains === 'string' ? query.contains.toLowerCase() : '';
  const matches = list.filter((item) => JSON.stringify(item).toLowerCase().includes(needle));
  const offset = clampInt(slice?.offset, 0, 0, MAX_LIST_OFFSET);
  const limit = clampInt(slice?.limit, MAX_ARRAY_SLICE, 1, MAX_ARRAY_SLICE);
  const data: unknown[] = [];
  let bytes = 1;
  for (const item of matches.slice(offset, offset + limit)) {
    bytes += jsonBytes(item) + 1;
    if (bytes > MAX_FETCH_BYTES) {
      // An item that exceeds the cap by itself comes as cut text, so that paging moves on.
      if (data.length === 0) data.push(cutToBytes(JSON.stringify(item), MAX_FETCH_BYTES - 4));
      break;
    }
    data.push(item);
  }
  return { ok: true, data, hasMore: offset + data.length < matches.length };
}
