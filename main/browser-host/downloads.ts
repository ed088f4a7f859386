// Downloads of a browser partition go to the user's downloads folder, unless a tool claims them.
import { randomUUID } from 'node:crypto';
import { basename } from 'node:path';
import type { Download, Page, Remove, Session } from '@kivostrell/desktop-runtime/interface';
import { sanitizeFileName } from '@kivostrell/node-kit/file-name';
import { reserveDownloadPath } from '../app-views/downloads.ts';
import { getDesktop } from '../core/desktop.ts';
import type { BrowserTab } from './tab.ts';

/** Returns where to save the file, or undefined to cancel. */
type Claim = (download: Download) => string | undefined | Promise<string | undefined>;

const claims = new WeakMap<Page, Set<Claim>>();
const started = new Map<unknown, { download: Download; path: string }>();

/**
 * Takes the next download of the page, or of a tab that it opens for a file, that nobody claimed
 * earlier. The result withdraws the claim.
 */
export function claimNextDownload(page: Page, claim: Claim): Remove {
  const waiting = claims.get(page) ?? new Set();
  claims.set(page, waiting.add(claim));
  return () => void waiting.delete(claim);
}

export function installWillDownloadHandler(
  session: Session,
  findTab: (page: Page | undefined) => BrowserTab | undefined,
): void {
  session.handleDownloads(async (download) => {
    const tab = findTab(download.page);
    // A link to a file may have opened a tab, which would stay empty.
    const opener = tab?.isBlank ? tab.opener : undefined;
    const claim = takeClaim(download.page) ?? takeClaim(opener?.page);
    if (opener) tab?.close();
    if (claim) return claim(download);
    const source = opener ?? tab;
    if (source && !(await source.wishes.allowsDownload())) return undefined;
    const name = sanitizeFileName(download.suggestedName || `download-${Date.now()}`);
    const path = reserveDownloadPath(download, name, '[will-download]');
    if (source) reportDownload(source, download, path);
    return path;
  });
}

function takeClaim(page: Page | undefined): Claim | undefined {
  const waiting = page && claims.get(page);
  const [claim] = waiting ?? [];
  if (claim) waiting?.delete(claim);
  return claim;
}

/** Tells the app's page how the download goes. */
function reportDownload(tab: BrowserTab, download: Download, path: string): void {
  const downloadId = randomUUID();
  started.set(downloadId, { download, path });
  const facts = { kind: 'download', downloadId, fileName: basename(path) } as const;
  let progress = { receivedBytes: 0, totalBytes: 0 };
  const reportProgress = () => tab.report({ ...facts, ...progress, state: 'running' });
  reportProgress();
  download.on('progress', (latest) => {
    progress = latest;
    reportProgress();
  });
  download.once('done', ({ state, path: savedPath = path }) => {
    started.set(downloadId, { download, path: savedPath });
    tab.report({ ...facts, ...progress, fileName: basename(savedPath), state });
  });
}

export function showDownload(downloadId: unknown): void {
  const path = started.get(downloadId)?.path;
  if (path) getDesktop().showInFolder(path);
}

export function cancelDownload(downloadId: unknown): void {
  started.get(downloadId)?.download.cancel();
}
