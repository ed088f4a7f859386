// Responses with which a site refuses a tab. Browser-style apps read these records.

export type BrowserNetworkRiskKind =
  'site_requires_human_verification' | 'rate_limited' | 'blocked';

export interface BrowserNetworkRiskSignal {
  kind: BrowserNetworkRiskKind;
  detectedAt: string;
  url: string;
  urlOrigin: string;
  requestUrlOrigin: string;
  method: string;
  resourceType: string;
  frameId?: string;
  isMainFrame: boolean;
  statusCode?: number;
  /** Sorted labels of anti-bot headers; never their values. */
  headerSignals: string[];
  source: 'cdp_network' | 'headers_received';
  /** Only a document's response is `hard`. */
  signalStrength: 'hard' | 'weak';
  activeTabUrl?: string;
}

export interface BrowserNetworkRiskState {
  /** The kind of the last hard signal since the tab began to load. */
  status: 'clear' | BrowserNetworkRiskKind;
  updatedAt: string;
  lastSignal: BrowserNetworkRiskSignal | null;
  lastWeakSignal?: BrowserNetworkRiskSignal | null;
}
