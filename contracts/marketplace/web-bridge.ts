// What the desktop and the service's web page under `/market/` agree on. The page runs embedded
// when it finds `window.kivoBridge`, and standalone otherwise.
import type { Locale } from '../texts/translator.ts';

export const MARKETPLACE_WCV_OPEN_APP_EVENT = 'marketplace-wcv:app-requested';
export const MARKETPLACE_WCV_CLOSED_EVENT = 'marketplace-wcv:closed';

export const MARKETPLACE_BRIDGE_PROTOCOL_VERSION = 1;
export const MARKETPLACE_BRIDGE_CAPABILITIES = [
  'install',
  'publish',
  'import',
  'open-app',
  'auth',
  'proxy',
  'host-sync',
];

/** The shell's theme and language, which the page follows. */
export interface MarketplaceHostState {
  isDark: boolean;
  locale: Locale;
}

/** The view and its placeholder share this color, so that no seam shows while the view loads. */
export const marketplaceBackground = (isDark: boolean) => (isDark ? '#0c0c0e' : '#f5f5f7');

export interface MarketplaceBridgeEnv {
  embedded: true;
  meta: { protocolVersion: number; capabilities: string[]; appVersion: string; platform: string };
  theme: { isDark: boolean };
  locale: Locale;
}

export interface MarketplaceProxyRequest {
  /** Absolute, or a path below the service's base address. */
  url: string;
  method?: string;
  body?: string;
}

export interface MarketplaceProxyReply {
  ok: boolean;
  /** 0 when no response arrived. */
  status: number;
  body: unknown;
  /** Only when the request was refused or got no response. */
  error?: string;
}

export interface PublishableApp {
  id: string;
  name: string;
  version: string;
  icon_svg: string;
  icon_color: string;
  description: string;
  variant_id: null;
}

export interface InstalledMarketplaceApp {
  app_id: string;
  installed_version: string;
  family_id: string;
  variant_id: string;
  /** Empty if the app has another version than one of the releases. */
  release_id: string;
}

export interface PublishAppRequest {
  appId: string;
  /** Empty for the manifest's version. Either is raised above the variant's latest release. */
  version: string;
  changelog: string;
  family_id?: string;
  variant_id?: string;
  /** Replaces the stored token for this publish. */
  authToken?: string;
  preview_image_data_url?: string | null;
  /** The user has already confirmed `preview_image_data_url`. */
  skip_preview_confirm?: boolean;
}

export interface PublishedApp {
  version: string;
  sha256: string;
  family_id: string;
  variant_id: string;
  release_id: string;
}
