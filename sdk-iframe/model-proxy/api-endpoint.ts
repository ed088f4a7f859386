// Builds the URL of the authoring server's own model requests from a configured route.
import { maskUrl } from '@kivostrell/node-kit/mask-key';
import { joinEndpointPath } from '@kivostrell/protocol-proxy/endpoint-url';
import { withoutEndSlashes } from '../../contracts/end-slashes.ts';

type Configured = string | null | undefined;

/** `fallback` is the origin of the protocol's own provider; `defaultPath` is like "/messages". */
export function buildApiEndpointUrl(
  baseUrl: Configured,
  fallback: string,
  defaultPath: string,
  endpointPath?: Configured,
): string {
  const path = normalizeEndpointPath(endpointPath);
  if (isFullUrl(path)) {
    if (!URL.canParse(path)) throw new Error(`Invalid endpoint URL override: ${maskUrl(path)}`);
    return path;
  }
  // A configured path carries its own version segment.
  return path
    ? joinApiBaseAndPath(normalizeApiBase(baseUrl, fallback), path)
    : joinApiBaseAndPath(normalizeApiRoot(baseUrl, fallback), defaultPath);
}

/** Overlap is removed as in the main chat and the connection test, so all reach the same URL. */
function joinApiBaseAndPath(baseUrl: string, endpointPath: string): string {
  const base = normalizeApiBase(baseUrl, '');
  if (!base) return endpointPath;
  const path = normalizeEndpointPath(endpointPath);
  if (!path) return base;
  if (isFullUrl(path)) return path;
  if (!isFullUrl(base)) return base + path;
  const url = URL.parse(base);
  if (!url) throw new Error(`Invalid API base URL: ${maskUrl(base)}`);
  if (url.search || url.hash || url.username || url.password) {
    throw new Error(
      `API base URL must not include credentials, query, or fragment: ${maskUrl(base)}`,
    );
  }
  return joinEndpointPath(base, path).href;
}

const normalizeApiBase = (baseUrl: Configured, fallback: string): string =>
  withoutEndSlashes((baseUrl || fallback).trim());

/** The base URL, ending in a version segment. */
function normalizeApiRoot(baseUrl: Configured, fallback: string): string {
  const base = normalizeApiBase(baseUrl, fallback);
  return !base || /\/v\d+$/.test(base) ? base : `${base}/v1`;
}

/** Also accepts a base URL that was pasted with its endpoint. */
export const normalizeOpenAiApiRoot = (baseUrl: Configured, fallback: string): string =>
  normalizeApiRoot(
    normalizeApiBase(baseUrl, fallback).replace(/\/(responses|chat\/completions)$/i, ''),
    '',
  );

function normalizeEndpointPath(endpointPath: Configured): string {
  const path = endpointPath?.trim() ?? '';
  return !path || isFullUrl(path) || path.startsWith('/') ? path : `/${path}`;
}

const isFullUrl = (text: string) => /^https?:\/\//i.test(text);
