// Recognises anti-bot challenges, rate limits and refusals among a tab's responses.
import type { PageResponse } from '@kivostrell/desktop-runtime/interface';
import type {
  BrowserNetworkRiskKind,
  BrowserNetworkRiskSignal,
  BrowserNetworkRiskState,
} from '../../contracts/browser/network-risk.ts';
import { isHttp, redactBrowserUrlForOutput } from './redact-url.ts';

const KIND_OF_STATUS: Record<number, BrowserNetworkRiskKind> = {
  403: 'blocked',
  429: 'rate_limited',
};

export function classifyBrowserNetworkRisk(
  response: PageResponse,
): BrowserNetworkRiskSignal | undefined {
  const { url, status, frameId } = response;
  const headerSignals = detectAntiBotHeaderSignals(response);
  const kind =
    headerSignals.length > 0 ? 'site_requires_human_verification' : KIND_OF_STATUS[status];
  if (!kind) return undefined;
  const resourceType = response.resourceType || 'other';
  // An embedded page is a document too, but says nothing about the site.
  const isMainFrame = response.isOfTopFrame && resourceType === 'Document';
  const origin = safeOriginLabel(url);
  return {
    kind,
    detectedAt: new Date().toISOString(),
    url: redactBrowserUrlForOutput(url),
    urlOrigin: origin,
    requestUrlOrigin: origin,
    method: 'GET',
    resourceType,
    ...(frameId && { frameId }),
    isMainFrame,
    statusCode: status,
    headerSignals,
    source: 'cdp_network',
    signalStrength: isMainFrame ? 'hard' : 'weak',
  };
}

export const lowerCaseHeaders = (headers: Record<string, string>) =>
  new Map(Object.entries(headers).map(([name, value]) => [name.toLowerCase(), value]));

function detectAntiBotHeaderSignals({ status, headers }: PageResponse): string[] {
  const values = lowerCaseHeaders(headers);
  const isRefusal = status in KIND_OF_STATUS;
  const findings = {
    'cf-chl-bypass': values.has('cf-chl-bypass'),
    'cf-chl-out': values.has('cf-chl-out'),
    'cf-mitigated:challenge': /challenge/i.test(values.get('cf-mitigated') ?? ''),
    'cf-ray': isRefusal && values.has('cf-ray'),
    'server:cloudflare': isRefusal && /cloudflare/i.test(values.get('server') ?? ''),
    'x-datadome': values.has('x-datadome'),
  };
  return Object.entries(findings).flatMap(([label, isFound]) => (isFound ? label : []));
}

function safeOriginLabel(text: string): string {
  const url = URL.parse(text);
  if (!url) return '-';
  return isHttp(url) ? url.origin : `${url.protocol}...`;
}

export function createClearBrowserNetworkRiskState(): BrowserNetworkRiskState {
  const updatedAt = new Date().toISOString();
  return { status: 'clear', updatedAt, lastSignal: null, lastWeakSignal: null };
}

/** Returns the same record if it is clear already. */
export function clearBrowserNetworkRiskState(
  state: BrowserNetworkRiskState,
): BrowserNetworkRiskState {
  return state.lastSignal || state.lastWeakSignal ? createClearBrowserNetworkRiskState() : state;
}

export function nextBrowserNetworkRiskState(
  signal: BrowserNetworkRiskSignal,
  previous: BrowserNetworkRiskState,
): BrowserNetworkRiskState {
  if (signal.signalStrength === 'weak') return { ...previous, lastWeakSignal: signal };
  return { ...previous, status: signal.kind, updatedAt: signal.detectedAt, lastSignal: signal };
}
