import { findProxyDispatcher } from '@kivostrell/kivoagent/model/proxy';
import { guardedFetch } from '@kivostrell/node-kit/guarded-network';
import { readUpTo } from '@kivostrell/protocol-proxy/request';
import { convert } from 'html-to-text';

export interface FetchedPage {
  /** The address after redirects. */
  url: string;
  status: number;
  contentType: string;
  /** The body as it came, cut at 2 MB. */
  body: string;
  /** The readable text of an HTML page; for other types, the body. */
  text: string;
}

const timeoutMs = 30_000;
const maxBytes = 2_000_000;
const textType = /^$|^text\/|json|xml|javascript|yaml/i;

/** Fetches a text resource. Throws if the URL, or any redirect, leads to a non-public address. */
export async function fetchPage(url: string, signal?: AbortSignal): Promise<FetchedPage> {
  const limits = [AbortSignal.timeout(timeoutMs), ...(signal ? [signal] : [])];
  const init = { signal: AbortSignal.any(limits) };
  const response = await guardedFetch(url, init, [], findProxyDispatcher);
  return readPage(response as unknown as Response);
}

export async function readPage(response: Response): Promise<FetchedPage> {
  const { url, status } = response;
  const contentType = response.headers.get('content-type') ?? '';
  if (!textType.test(contentType)) {
    await response.body?.cancel();
    throw new Error(`${url} is not text but ${contentType}.`);
  }
  const body = decode(await readUpTo(maxBytes, response), contentType);
  const text = /html/i.test(contentType) ? textOfHtml(body) : body;
  return { url, status, contentType, body, text };
}

function decode(bytes: Buffer, contentType: string): string {
  const declared = `${contentType} ${bytes.toString('latin1', 0, 1024)}`;
  try {
    return new TextDecoder(/charset=["']?([\w-]+)/i.exec(declared)?.[1]).decode(bytes);
  } catch {
    // An unknown character set.
    return bytes.toString('utf8');
  }
}

const textOfHtml = (html: string) =>
  convert(html, {
    wordwrap: false,
    limits: { maxDepth: 200 },
    selectors: [
      ...['img', 'svg'].map((selector) => ({ selector, format: 'skip' })),
      ...['h1', 'h2', 'h3', 'h4', 'h5', 'h6'].map((selector) => ({
        selector,
        options: { uppercase: false },
      })),
    ],
  });
