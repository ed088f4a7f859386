import type { UpdateSource } from '../../contracts/install/update-state.ts';
import { MAX_UNPACKED_BYTES } from '../../contracts/package/zip/rules.ts';
import { isNetworkOff } from '../app-access/allowed-capabilities.ts';
import { describeNetworkError, fetchForApp, proxiedFetch } from '../core/network.ts';
import { isSameService, loadConfig } from '../marketplace/config.ts';

const FETCH_TIMEOUT_MS = 15_000;
const MAX_TEXT_BYTES = 16 * 2 ** 20;

/** The source doesn't have the thing, or no longer. */
export class MissingAtSourceError extends Error {}

interface SourceRequest {
  headers?: Record<string, string>;
  /** Covers the connection and all of `read`. */
  timeoutMs?: number;
  activity?: 'fetch' | 'download';
}

/** The desktop's own address for files on GitHub. */
export const getRawBase = () =>
  (process.env.KIVOSTRELL_GITHUB_RAW_URL || 'https://raw.githubusercontent.com').replace(/\/$/, '');

export function requireNetwork({ type }: UpdateSource, appId: string): void {
  if (type !== 'directory' && isNetworkOff(appId)) {
    throw new Error("the app's network is switched off");
  }
}

/**
 * An uncached GET through the system's proxy. An address that the app's package has chosen must be a
 * public one.
 */
export async function requestFromSource<T>(
  url: string,
  read: (response: Response) => Promise<T>,
  { headers, timeoutMs = FETCH_TIMEOUT_MS, activity = 'fetch' }: SourceRequest = {},
): Promise<T> {
  const controller = new AbortController();
  const { signal } = controller;
  const timer = setTimeout(() => controller.abort(), timeoutMs);
  try {
    const uncached = { ...headers, 'Cache-Control': 'no-cache' };
    const isOurs = [getRawBase(), loadConfig().base_url].some((one) => isSameService(url, one));
    const init = { headers: uncached, signal };
    const sending = isOurs ? proxiedFetch(url, init) : fetchForApp(url, init, []);
    const response = await sending.catch((error) => {
      throw new Error(describeNetworkError(error));
    });
    return await read(
      limitBody(response, activity === 'fetch' ? MAX_TEXT_BYTES : MAX_UNPACKED_BYTES),
    );
  } catch (error) {
    throw signal.aborted ? new Error(`${activity} timed out after ${timeoutMs}ms`) : error;
  } finally {
    clearTimeout(timer);
    // Releases the connection if the body was not read.
    controller.abort();
  }
}

function limitBody(response: Response, maxBytes: number): Response {
  let received = 0;
  const counter = new TransformStream<Uint8Array, Uint8Array>({
    transform(chunk, controller) {
      received += chunk.length;
      if (received > maxBytes) throw new Error(`the response exceeds ${maxBytes} bytes`);
      controller.enqueue(chunk);
    },
  });
  return new Response(response.body?.pipeThrough(counter) ?? null, response);
}
