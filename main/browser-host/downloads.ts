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

/** Takes the page's next download that nobody claimed earlier. The result withdraws the claim. */
export function claimNextDownload(page: Page, claim: Claim): Remove {
  const waiting = claims.get(page) ?? new Set();
  claims.set(page, waiting.add(claim));
  return () => void waiting.delete(claim);
}

export function installWillDownloadHandler(
  session: Session,
  onStarted: (download: Download, path: string) => void,
): void {
  session.handleDownloads((download) => {
    const waiting = download.page && claims.get(download.page);
    const [claim] = waiting ?? [];
    if (claim) {
      waiting?.delete(claim);
      return claim(download);
    }
    const name = sanitizeFileName(download.suggestedName || `download-${Date.now()}`);
    const path = reserveDownloadPath(download, name);
    onStarted(download, path);
    return path;
  });
}

/** Tells the app's page how the download goes. */
export function reportDownload(tab: BrowserTab, download: Download, path: string): void {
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
  download.once('done', ({ state }) => tab.report({ ...facts, ...progress, state }));
}

export function showDownload(downloadId: unknown): void {
  const path = started.get(downloadId)?.path;
  if (path) getDesktop().showInFolder(path);
}

export function cancelDownload(downloadId: unknown): void {
  started.get(downloadId)?.download.cancel();
}
