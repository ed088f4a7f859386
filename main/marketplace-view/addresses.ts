import { joinMarketplaceUrl } from '../../contracts/marketplace/marketplace-url.ts';
import type { MarketplaceHostState } from '../../contracts/marketplace/web-bridge.ts';

export function buildMarketplaceUrl(baseUrl: string, { isDark, locale }: MarketplaceHostState) {
  const theme = isDark ? 'dark' : 'light';
  return joinMarketplaceUrl(baseUrl, `/market/?embedded=1&theme=${theme}&locale=${locale}`);
}

/** Only pages below it are trusted: the service also serves strangers' apps, as previews. */
export const pageFolderOf = (baseUrl: string) => joinMarketplaceUrl(baseUrl, '/market/');

export const isMarketPageAddress = (baseUrl: string, address: string) =>
  isAtService(baseUrl, address) && new URL(address).href.startsWith(pageFolderOf(baseUrl));

/** What the addresses of the e-mail login and of the phone login begin with. */
export const loginAddressOf = (baseUrl: string) => joinMarketplaceUrl(baseUrl, '/api/auth/verify');

export function isAtService(baseUrl: string, address: string): boolean {
  const origin = URL.parse(address)?.origin;
  return origin !== undefined && origin !== 'null' && origin === URL.parse(baseUrl)?.origin;
}
