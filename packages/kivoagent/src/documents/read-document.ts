// Reads a document as text. Documents come from anywhere and may unpack to any size, so a thread
// with limits of its own parses them.
import { once } from 'node:events';
import { Worker } from 'node:worker_threads';
import type { DocumentReader } from './readers.ts';

export interface DocumentRequest {
  reader: DocumentReader;
  absolutePath: string;
  /** The first line to return, from 1. */
  offset: number;
}

/** A piece of a document's text, and the image that stands there. */
export type Block = string | { text: string; render(): Promise<Uint8Array> };

/** The images are JPEGs in base64. */
export type DocumentReply = { text: string; images: string[] } | { error: string };

const maxHeapMb = 512;
const maxBufferBytes = 512 * 1024 * 1024;
const timeoutMs = 60_000;

export async function readDocument(
  request: DocumentRequest,
  signal: AbortSignal,
): Promise<DocumentReply> {
  const worker = new Worker(new URL('./document-worker.ts', import.meta.url), {
    workerData: request,
    resourceLimits: { maxOldGenerationSizeMb: maxHeapMb },
  });
  // The thread can still fail after the wait below has ended.
  worker.on('error', () => {});
  const limit = new AbortController();
  const timer = setTimeout(() => limit.abort(), timeoutMs);
  // The heap limit does not cover buffers.
  const watch = setInterval(async () => {
    const heap = await worker.getHeapStatistics().catch(() => undefined);
    if (heap && heap.external_memory > maxBufferBytes) limit.abort();
  }, 100);
  try {
    const stop = AbortSignal.any([signal, limit.signal]);
    const [reply] = await once(worker, 'message', { signal: stop });
    return reply;
  } catch (error) {
    signal.throwIfAborted();
    const isOutOfMemory = (error as NodeJS.ErrnoException).code === 'ERR_WORKER_OUT_OF_MEMORY';
    if (!limit.signal.aborted && !isOutOfMemory) throw error;
    return { error: 'it takes too much memory or time' };
  } finally {
    clearTimeout(timer);
    clearInterval(watch);
    await worker.terminate();
  }
}
