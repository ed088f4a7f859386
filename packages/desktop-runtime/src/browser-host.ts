// Owns the browser process that hosts the windows, and the two servers that it loads from.
import { readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { BrowserExit, BrowserProcess } from './browser/browser-process.ts';
import { NewTargets } from './browser/new-targets.ts';
import type { Connection, ProtocolSession } from './browser/protocol.ts';
import type { Command } from './compositor/commands.ts';
import type { Compositor } from './compositor/compositor.ts';
import { findCompositor } from './compositor/install.ts';
import { respondForSite } from './compositor/site.ts';
import { adoptStorage, listStorageFolders } from './compositor/storage.ts';
import { StartFailure } from './failure.ts';
import type { ChildProcessGone, ProgramOptions, Rectangle } from './interface.ts';
import type { Launch } from './launch.ts';
import { retry } from './retry.ts';
import { serveCompositor } from './server/compositor-server.ts';
import { LocalServer, type ServerHandlers } from './server/local-server.ts';

interface BrowserHostOptions {
  name: string;
  icon: string | URL;
  readFont?: ProgramOptions['readFont'];
  server: ServerHandlers;
  firstCommands(token: string): Command[];
  /** The browser loads the profile only when its first window opens. */
  onFirstWindow(browser: ProtocolSession): Promise<void>;
  /** A helper process of the browser died; the browser has already replaced it. */
  onProcessGone(gone: ChildProcessGone): void;
  onExit(exit: BrowserExit): void;
}

interface Running {
  browser: BrowserProcess;
  targets: NewTargets;
  origin: string;
  hasWindow: boolean;
}

export class BrowserHost {
  readonly server: LocalServer;
  #launch: Launch;
  #options: BrowserHostOptions;
  #running: Promise<Running> | undefined;
  #browser: BrowserProcess | undefined;
  #hasEnded = false;

  constructor(launch: Launch, options: BrowserHostOptions) {
    this.#launch = launch;
    this.#options = options;
    this.server = new LocalServer(launch, options.server);
    const site = { ...options, icon: readFileSync(options.icon), color: '#202124' };
    serveCompositor(launch.compositorListener, (path) => respondForSite(site, path));
  }

  get connection(): Connection {
    if (!this.#browser) throw new Error('NOT_READY: the desktop has not started yet');
    return this.#browser.connection;
  }

  get isHeadless(): boolean {
    return this.#launch.options.headless ?? false;
  }

  get userAgent(): string {
    return this.#browser?.userAgent ?? '';
  }

  /** Resolves when the browser responds. Restarts it if it has exited. */
  async start(): Promise<void> {
    const { browser } = await this.#run();
    await browser.answered;
  }

  #run(): Promise<Running> {
    this.#running ??= this.#begin().catch((error) => {
      // The next window tries again: the browser may only have been missing during its own update.
      this.#running = undefined;
      throw error;
    });
    return this.#running;
  }

  async #begin(): Promise<Running> {
    // Restart only on demand: after the browser exits, the program may be quitting.
    this.#browser = await (this.#browser ? this.#startAnother(false) : this.#launch.browser);
    const origin = `isolated-app://${this.#launch.siteId ?? (await this.#findSite())}`;
    const browser = this.#browser;
    browser.onProcessGone = this.#options.onProcessGone;
    browser.exited.then((exit) => {
      this.#running = undefined;
      this.server.forgetEntries();
      this.#options.onExit(exit);
    });
    const targets = new NewTargets(browser.connection);
    targets.watch().catch(() => {});
    browser.connection.browser.post('Browser.grantPermissions', { origin, permissions });
    return { browser, targets, origin, hasWindow: false };
  }

  async #startAnother(mustInstall: boolean): Promise<BrowserProcess> {
    if (this.#hasEnded) throw new Error('DESKTOP_ENDED: the program is ending');
    return this.#launch.startBrowser(mustInstall);
  }

  /**
   * Looks up the compositor's app id: on the first start, or when the file that stores it is lost.
   * If the browser has lost the compositor too, installs it again and carries the storage over.
   */
  async #findSite(): Promise<string> {
    const { isFresh, siteIdFile, options } = this.#launch;
    const find = async (isNew: boolean, timeoutMs: number) => {
      await this.#browser?.answered;
      return findCompositor(this.connection, isNew, timeoutMs);
    };
    let found = await find(isFresh, isFresh ? 30_000 : 3000);
    if (!found && !isFresh) {
      await this.#browser?.end();
      const earlier = listStorageFolders(options.profileFolder);
      // With a half-readable list of installed apps, the installation stalls.
      rmSync(join(options.profileFolder, 'Default', 'Sync Data'), { recursive: true, force: true });
      this.#browser = await this.#startAnother(true);
      found = await find(false, 30_000);
      if (found && earlier.length > 0) {
        await this.#browser.end();
        adoptStorage(options.profileFolder, found, earlier);
        console.warn('[desktop-runtime] the browser profile was damaged and has been repaired');
        this.#browser = await this.#startAnother(false);
      }
    }
    if (!found) {
      // A pending installation would keep the browser alive, and the profile locked.
      await this.#browser?.end();
      const reason = 'The browser could not install the window compositor.';
      throw new StartFailure('BROWSER_FAILED', reason);
    }
    writeFileSync(siteIdFile, JSON.stringify({ appId: found }));
    return found;
  }

  /** Opens the compositor page in a new window and returns its target id. */
  async open(
    compositor: Compositor,
    bounds: Partial<Rectangle>,
    isHidden: boolean,
  ): Promise<string> {
    const running = await this.#run();
    const { browser } = running.browser.connection;
    const url = `${running.origin}/?window=${compositor.token}`;
    const { x: left, y: top, width, height } = bounds;
    // The browser has no invisible windows; a minimised one comes closest.
    const state = isHidden ? { windowState: 'minimized', background: true } : {};
    const params = { url, newWindow: true, left, top, width, height, ...state };
    running.targets.nextWindow(url).then((session) => compositor.open(session, running.targets));
    // The browser accepts commands before it has loaded its installed apps.
    const { targetId } = await retry(
      () => browser.send('Target.createTarget', params),
      10_000,
      () => running.browser.connection.isClosed,
    ).catch((cause) => {
      if (running.hasWindow || running.browser.connection.isClosed) throw cause;
      // The browser no longer knows the compositor. Without its id, the next start installs it.
      rmSync(this.#launch.siteIdFile, { force: true });
      const reason = 'The browser profile is damaged. Start the program again to repair it.';
      throw new Error(reason, { cause });
    });
    if (!running.hasWindow) {
      running.hasWindow = true;
      await this.#options.onFirstWindow(browser);
    }
    return targetId;
  }

  async openDevTools(targetId: string, onClosed: () => void): Promise<() => void> {
    const { connection } = this;
    const tools = await connection.browser.send('Target.openDevTools', { targetId });
    const session = await connection.attachTo(tools.targetId);
    session.onEnd(onClosed);
    return () => connection.browser.post('Target.closeTarget', { targetId: tools.targetId });
  }

  async end(): Promise<void> {
    this.#hasEnded = true;
    const browser = this.#browser ?? (await this.#launch.browser.catch(() => undefined));
    await browser?.end();
    this.server.close();
    this.#launch.end();
  }
}

/**
 * Granted to the compositor. Without `windowManagement` the system adds its own title bar; without
 * the capture and location grants, requests of views never reach their session.
 */
const permissions = [
  'windowManagement',
  'clipboardReadWrite',
  'clipboardSanitizedWrite',
  'notifications',
  'audioCapture',
  'videoCapture',
  'geolocation',
];
