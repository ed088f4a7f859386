// Entry pages that were handed to a load as text. They are served instead of the file on disk.

const MAX_PAGES = 16;
const pages = new Map<string, string>();

/** Only the most recently loaded pages are kept; the others fall back to their files. */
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
