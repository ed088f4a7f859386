// Reads the release feed, and downloads and unpacks an update. It never acts on its own: the
// program decides what to download, and when the installer switches over.
import { readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import {
  type DownloadProgress,
  downloadVerified,
  type Fetch,
  fetchText,
  isSecure,
  type Source,
  sha512Of,
} from './download.ts';
import { archiveName, feedName, parseFeed, type UpdateInfo } from './feed.ts';
import { isSignedBy } from './signature.ts';

export interface DownloadedUpdate {
  version: string;
  /** The verified archive. */
  file: string;
  /** Where it was unpacked. */
  folder: string;
}

/** How one kind of installation is replaced. */
export interface Installer {
  /** Unpacks an archive without changing what starts. Returns the folder. */
  stage(file: string, version: string): Promise<string>;
  /** Makes the update the version that starts next. Synchronous, so that it can run at exit. */
  install(update: DownloadedUpdate, options: { relaunches: boolean }): void;
  /** Starts whichever version is installed. */
  relaunch(): void;
  /** Removes what earlier updates have left behind. */
  removeLeftovers(): Promise<void>;
}

export interface UpdateClientOptions {
  product: string;
  /** The release folder, with a trailing slash. */
  baseUrl: string | undefined;
  /** Only a feed that this key has signed is trusted. Without a key, any feed is. */
  publicKey?: string | undefined;
  /** Downloads wait in its `pending` folder. */
  cacheFolder: string;
  installer: Installer;
  fetch: Fetch;
}

export class UpdateClient {
  readonly options: UpdateClientOptions;

  constructor(options: UpdateClientOptions) {
    this.options = options;
  }

  /** Never cached. The entry may be older than the running version. */
  async check(channel: string): Promise<UpdateInfo> {
    const feed = parseFeed(await fetchText(this.#source(feedName(channel, process.platform))));
    const { publicKey } = this.options;
    if (publicKey && !isSignedBy(feed, publicKey)) {
      throw new Error('UNSIGNED_FEED: the update feed is not signed by the makers of this program');
    }
    return feed;
  }

  async download(
    { version, files }: UpdateInfo,
    onProgress: (progress: DownloadProgress) => void,
  ): Promise<DownloadedUpdate> {
    const { product, cacheFolder, installer } = this.options;
    const name = archiveName(product, version, process);
    const entry = files.find(({ url }) => url.split('/').at(-1) === name);
    if (!entry) throw new Error(`the update feed does not list ${name}`);
    const file = join(cacheFolder, 'pending', name);
    const { url, sha512 } = entry;
    const isCached = (await sha512Of(file).catch(() => undefined)) === sha512;
    if (!isCached) await downloadVerified(this.#source(url), file, { sha512, onProgress });
    return { version, file, folder: await installer.stage(file, version) };
  }

  /** For the start of a run, before any download. */
  async removeLeftovers(): Promise<void> {
    const pending = join(this.options.cacheFolder, 'pending');
    for (const name of await readdir(pending).catch(() => [])) {
      if (!/\.(part|unpacked)$/.test(name)) continue;
      await rm(join(pending, name), { recursive: true, force: true });
    }
    await this.options.installer.removeLeftovers();
  }

  #source(name: string): Source {
    const { baseUrl, fetch } = this.options;
    if (!baseUrl) throw new Error('this build has no update feed');
    return { url: new URL(name, baseUrl), fetch, isAllowed: isSecure };
  }
}
