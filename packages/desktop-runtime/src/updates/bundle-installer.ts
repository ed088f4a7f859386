// On macOS the signature covers the whole application bundle, so an update replaces all of it. A
// helper inside the bundle (swap-bundle.ts) does that once the program has quit.
import { mkdirSync, mkdtempSync, renameSync, writeFileSync } from 'node:fs';
import { readdir, rm } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { systemTools } from '@kivostrell/node-kit/system-tools';
import type { DownloadedUpdate, Installer } from './client.ts';

/** The helper, relative to the bundle. It takes a label and the path of the state file. */
export const SHIPIT_PATH = 'Contents/Frameworks/Squirrel.framework/Resources/ShipIt';
export const SHIPIT_STATE_FILE = 'ShipItState.plist';

export class BundleInstaller implements Installer {
  readonly #bundle: string;
  readonly #cacheFolder: string;

  /** The helper's cache folder is named after its label. */
  constructor(bundle: string, cacheFolder: string) {
    this.#bundle = bundle;
    this.#cacheFolder = cacheFolder;
  }

  async stage(file: string): Promise<string> {
    const folder = `${file}.unpacked`;
    await rm(folder, { recursive: true, force: true });
    await systemTools.run('/usr/bin/ditto', ['-x', '-k', file, folder]);
    const bundle = (await readdir(folder)).find((name) => name.endsWith('.app'));
    if (!bundle) throw new Error('the update does not contain an application');
    return join(folder, bundle);
  }

  install({ folder }: DownloadedUpdate, { relaunches }: { relaunches: boolean }): void {
    mkdirSync(this.#cacheFolder, { recursive: true });
    const update = join(mkdtempSync(join(this.#cacheFolder, 'update.')), basename(folder));
    renameSync(folder, update);
    const urlOf = (path: string) => pathToFileURL(path).href.replaceAll('&', '%26');
    const state = join(this.#cacheFolder, SHIPIT_STATE_FILE);
    writeFileSync(
      state,
      `<?xml version="1.0" encoding="UTF-8"?>
<plist version="1.0"><dict>
<key>bundleFormat</key><integer>1</integer>
<key>targetBundleURL</key><string>${urlOf(this.#bundle)}</string>
<key>updateBundleURL</key><string>${urlOf(update)}</string>
<key>launchAfterInstallation</key><${relaunches}/>
</dict></plist>
`,
    );
    systemTools.startDetached(
      join(this.#bundle, SHIPIT_PATH),
      [basename(this.#cacheFolder), state],
      {
        ...process.env,
        SHIPIT_PARENT_PID: String(process.pid),
      },
    );
  }

  relaunch(): void {
    systemTools.startDetached('/usr/bin/open', ['-n', this.#bundle]);
  }

  /** A failed install has been retried at start-up before this runs. */
  removeLeftovers(): Promise<void> {
    return rm(this.#cacheFolder, { recursive: true, force: true });
  }
}
