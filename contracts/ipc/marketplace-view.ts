// The view that shows the marketplace service's web page, and what that page may ask of the desktop.
import type {
  InstalledMarketplaceApp,
  MarketplaceHostState,
  MarketplaceProxyReply,
  MarketplaceProxyRequest,
  PublishAppRequest,
  PublishableApp,
  PublishedApp,
} from '../marketplace/web-bridge.ts';
import type { Locale } from '../texts/translator.ts';
import type { AppViewBounds, ShellOverlays } from './app-view.ts';
import type { Failure } from './index.ts';
import type { MarketplaceCalls } from './marketplace.ts';
import { call, on, send } from './rows.ts';

/** The error is "cancelled" when the user has cancelled. */
type PublishApp = (request: PublishAppRequest) => ({ ok: true } & PublishedApp) | Failure;

export interface MarketplaceViewCalls {
  /** Shows the existing view, if there is one. Bounds are in the shell's layout pixels. */
  'marketplace-wcv:create': (
    options: MarketplaceHostState & { bounds: AppViewBounds },
  ) => { ok: true; reused?: true } | Failure;
  'marketplace-wcv:set-bounds': (bounds: AppViewBounds) => { ok: boolean };
  'marketplace-wcv:set-visible': (isVisible: boolean) => { ok: boolean };
  'marketplace-wcv:destroy': () => { ok: true };
  'marketplace-wcv:send-theme': (isDark: boolean) => { ok: boolean };
  'marketplace-wcv:send-locale': (locale: Locale) => { ok: boolean };
  'marketplace-wcv:is-active': () => { active: boolean };
  'marketplace:prepare-publish-preview': (request: {
    appId: string;
  }) => { ok: true; preview_image_data_url: string | null } | Failure;
  'marketplace:publish-app': PublishApp;
}

/** Answered only for the view's top frame, and only while it shows the service's own page. */
export interface MarketplacePageCalls {
  'marketplace-wcv:list-publishable-apps': (options?: {
    include_app_ids?: string[];
  }) => PublishableApp[];
  'marketplace-wcv:list-installed-marketplace-apps': () => InstalledMarketplaceApp[];
  'marketplace-wcv:publish-app': PublishApp;
  'marketplace-wcv:open-app': (appId: string) => { ok: boolean };
  'marketplace-wcv:proxy-request': (request: MarketplaceProxyRequest) => MarketplaceProxyReply;
  'marketplace-wcv:import-local-app': () => { ok: true; app_id: string } | Failure;
  'marketplace-wcv:get-device-id': () => { device_id: string };
  /** Takes the token and the publisher's identity; a page cannot change the service's address. */
  'marketplace-wcv:save-auth-token': (token: string, publisher: unknown) => { ok: true } | Failure;
  'marketplace-wcv:can-publish': MarketplaceCalls['marketplace:can-publish'];
  'marketplace-wcv:read-icon': MarketplaceCalls['marketplace:read-icon'];
  'marketplace-wcv:generate-changelog': MarketplaceCalls['marketplace:generate-changelog'];
  'marketplace-wcv:install': MarketplaceCalls['marketplace:install'];
  'marketplace-wcv:get-publish-records': MarketplaceCalls['marketplace:get-publish-records'];
  'marketplace-wcv:save-publish-record': MarketplaceCalls['marketplace:save-publish-record'];
  'marketplace-wcv:delete-publish-record': MarketplaceCalls['marketplace:delete-publish-record'];
}

export interface MarketplaceViewSends {
  'marketplace-wcv:set-overlays': (overlays: ShellOverlays) => void;
  /** Sent by the page. */
  'marketplace-wcv:close': () => void;
}

export interface MarketplaceViewPushes {
  'marketplace-wcv:closed': undefined;
  'marketplace-wcv:app-requested': { appId: string };
}

declare module './index.ts' {
  interface Calls extends MarketplaceViewCalls, MarketplacePageCalls {}
  interface Sends extends MarketplaceViewSends {}
  interface Pushes extends MarketplaceViewPushes {}
}

export const marketplaceViewApi = {
  marketplaceWcvCreate: call('marketplace-wcv:create'),
  marketplaceWcvSetBounds: call('marketplace-wcv:set-bounds'),
  marketplaceWcvSetVisible: call('marketplace-wcv:set-visible'),
  marketplaceWcvSetOverlays: send('marketplace-wcv:set-overlays'),
  marketplaceWcvDestroy: call('marketplace-wcv:destroy'),
  marketplaceWcvSendTheme: call('marketplace-wcv:send-theme'),
  marketplaceWcvSendLocale: call('marketplace-wcv:send-locale'),
  marketplaceWcvIsActive: call('marketplace-wcv:is-active'),
  marketplacePreparePublishPreview: call('marketplace:prepare-publish-preview'),
  marketplacePublishApp: call('marketplace:publish-app'),
  onMarketplaceWcvClosed: on('marketplace-wcv:closed'),
  onMarketplaceWcvOpenApp: on('marketplace-wcv:app-requested'),
};
