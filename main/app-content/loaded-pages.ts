// Entry pages that were handed to a load as text, for apps that have none on disk yet.

const MAX_PAGES = 16;
const pages = new Map<string, string>();

/** Only the most recently loaded pages are kept. */
export function rememberLoadedPage(appId: string, html: string): void {
  pages.delete(appId);
  pages.set(appId, html);
  for (const oldest of [...pages.keys()].slice(0, -MAX_PAGES)) pages.delete(oldest);
}

export function findLoadedPage(appId: string): string | undefined {
  return pages.get(appId);
}

export function forgetLoadedPage(appId: string): void {
  pages.delete(appId);
}
