import { describeNetworkError, proxiedFetch } from '../core/network.ts';

const FETCH_TIMEOUT_MS = 15_000;

interface SourceRequest {
  headers?: Record<string, string>;
  /** Covers the connection and all of `read`. */
  timeoutMs?: number;
  activity?: 'fetch' | 'download';
}

/** An uncached GET through the system's proxy. */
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
    const response = await proxiedFetch(url, { headers: uncached, signal }).catch((error) => {
      throw new Error(describeNetworkError(error));
    });
    return await read(response);
  } catch (error) {
    throw signal.aborted ? new Error(`${activity} timed out after ${timeoutMs}ms`) : error;
  } finally {
    clearTimeout(timer);
    // Releases the connection if the body was not read.
    controller.abort();
  }
}
