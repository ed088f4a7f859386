import { existsSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { format, join, parse } from 'node:path';
import { renameAcrossDevicesSafe } from '@kivostrell/node-kit/atomic-write';
import type { ProtocolSession } from './browser/protocol.ts';
import type { Download, DownloadEvents, Page } from './interface.ts';
import { Listeners } from './listeners.ts';
import type { PartitionSession } from './session.ts';

class RunningDownload extends Listeners<DownloadEvents> implements Download {
  readonly page: Page | undefined;
  readonly url: string;
  readonly suggestedName: string;
  isCancelled = false;
  readonly cancel: () => void;

  constructor(page: Page | undefined, url: string, suggestedName: string, cancel: () => void) {
    super();
    this.page = page;
    this.url = url;
    this.suggestedName = suggestedName;
    this.cancel = () => {
      this.isCancelled = true;
      cancel();
    };
  }
}

interface Target {
  path: string;
  /** The user has agreed to replace the file there. One that comes later belongs to another program. */
  isReplaced: boolean;
}

/** Files download into a staging folder and move to their destination when complete. */
export async function watchDownloads(
  browser: ProtocolSession,
  folder: string,
  findPage: (frameId: string) => Page | undefined,
): Promise<void> {
  const running = new Map<string, RunningDownload>();
  const targets = new Map<string, Promise<Target | undefined>>();

  browser.on('Browser.downloadWillBegin', ({ guid, url, frameId, suggestedFilename }) => {
    const page = findPage(frameId);
    const cancel = () => browser.post('Browser.cancelDownload', { guid });
    const download = new RunningDownload(page, url, suggestedFilename, cancel);
    running.set(guid, download);
    const session = page?.session as PartitionSession | undefined;
    const target = Promise.resolve(session?.placeDownload(download)).then((path) =>
      path ? { path, isReplaced: existsSync(path) } : undefined,
    );
    targets.set(guid, target);
    target.then((found) => found ?? download.cancel());
  });
  browser.on('Browser.downloadProgress', async (progress) => {
    const { guid, state, receivedBytes, totalBytes, filePath } = progress;
    const download = running.get(guid);
    if (!download) return;
    if (state === 'inProgress') return download.emit('progress', { receivedBytes, totalBytes });
    running.delete(guid);
    const target = await targets.get(guid);
    targets.delete(guid);
    // Another protocol client, such as a test runner, may have changed the download folder.
    const arrived = filePath || join(folder, guid);
    if (state === 'completed' && target) {
      const path = target.isReplaced ? target.path : findFreePath(target.path);
      try {
        await renameAcrossDevicesSafe(arrived, path);
        return download.emit('done', { state: 'completed', path });
      } catch (error) {
        console.error('[desktop-runtime] a download could not be saved:', error);
      }
    }
    await rm(arrived, { force: true });
    // The browser calls a broken download cancelled too.
    download.emit('done', { state: download.isCancelled ? 'cancelled' : 'failed' });
  });

  await rm(folder, { recursive: true, force: true });
  await browser.send('Browser.setDownloadBehavior', {
    behavior: 'allowAndName',
    downloadPath: folder,
    eventsEnabled: true,
  });
}

function findFreePath(path: string): string {
  const { dir, name, ext } = parse(path);
  let free = path;
  for (let number = 1; existsSync(free); number++) {
    free = format({ dir, name: `${name} (${number})`, ext });
  }
  return free;
}
