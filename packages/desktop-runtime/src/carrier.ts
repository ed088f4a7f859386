// The browser that carries the windows, with the two servers that it loads from.
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type BrowserExit, BrowserProcess } from './browser/browser-process.ts';
import { findBrowser } from './browser/find-browser.ts';
import { browserFlags } from './browser/flags.ts';
import { NewTargets } from './browser/new-targets.ts';
import type { Connection, ProtocolSession } from './browser/protocol.ts';
import type { Command } from './compositor/commands.ts';
import type { Compositor } from './compositor/compositor.ts';
import { findCompositor } from './compositor/install.ts';
import { answerSite } from './compositor/site.ts';
import { StartFailure } from './failure.ts';
import type { Rectangle, Scheme } from './interface.ts';
import { retry } from './retry.ts';
import { LocalServer, PlainServer, type ServerUser } from './server/local-server.ts';

export interface CarrierOptions {
  name: string;
  icon: string | URL;
  profileFolder: string;
  crashFolder: string;
  browserPath?: string;
  isUnseen: boolean;
  schemes: readonly Scheme[];
  server: ServerUser;
  firstCommands(windowId: number): Command[];
  /** The browser has loaded the profile only now. */
  onFirstWindow(browser: ProtocolSession): Promise<void>;
  onExit(exit: BrowserExit): void;
}

export class Carrier {
  readonly server: LocalServer;
  #options: CarrierOptions;
  #site: PlainServer;
  #browser: BrowserProcess | undefined;
  #targets: NewTargets | undefined;
  #appId = '';
  #hasWindow = false;
  #started: Promise<void> | undefined;

  constructor(options: CarrierOptions) {
    this.#options = options;
    this.server = new LocalServer(options.schemes, options.server);
    const site = { ...options, icon: readFileSync(options.icon), color: '#202124' };
    this.#site = new PlainServer((path) => answerSite(site, path));
  }

  get connection(): Connection {
    if (!this.#browser) throw new Error('NOT_READY: the desktop has not started yet');
    return this.#browser.connection;
  }

  get pid(): number | undefined {
    return this.#browser?.pid;
  }

  /** What the browser calls itself on the web, seen or unseen. */
  get userAgent(): string {
    return this.#browser?.userAgent.replace('Headless', '') ?? '';
  }

  /** Starts the browser, or starts it again after its loss. */
  start(): Promise<void> {
    this.#started ??= this.#start();
    return this.#started;
  }

  async #start(): Promise<void> {
    const { profileFolder } = this.#options;
    const idFile = join(profileFolder, 'compositor.json');
    const knownId = readAppId(idFile);
    // What the pages store hangs on this id. A lost file must not lead to a second installation.
    const isFresh = !existsSync(join(profileFolder, 'Default'));
    let browser = await this.#launch(!knownId && isFresh);
    if (!knownId) {
      await browser.answered;
      let found = await findCompositor(browser.connection, isFresh, isFresh ? 30_000 : 3000);
      if (!found && !isFresh) {
        await browser.end();
        browser = await this.#launch(true);
        found = await findCompositor(browser.connection, true, 30_000);
      }
      if (!found)
        throw new StartFailure(
          'BROWSER_FAILED',
          'The browser did not take the page that draws the windows.',
        );
      writeFileSync(idFile, JSON.stringify({ appId: found }));
    }
    this.#appId = knownId ?? (readAppId(idFile) as string);
    this.#targets = new NewTargets(browser.connection);
    this.#targets.watch().catch(() => {});
    browser.exited.then((exit) => {
      this.#started = undefined;
      this.#options.onExit(exit);
    });
    await browser.answered;
  }

  async #launch(mustInstall: boolean): Promise<BrowserProcess> {
    const { profileFolder, crashFolder, browserPath, isUnseen } = this.#options;
    const sitePort = await this.#site.port;
    const server = await this.server.browserFlags();
    const flags = browserFlags({ profileFolder, isUnseen, mustInstall, sitePort, ...server });
    this.#hasWindow = false;
    this.#browser = new BrowserProcess(findBrowser(browserPath), flags, {
      ...process.env,
      BREAKPAD_DUMP_LOCATION: crashFolder,
      // The browser puts an icon and a start menu entry of its own there for what it installs.
      ...(mustInstall ? { XDG_DATA_HOME: join(profileFolder, 'installed') } : {}),
    });
    return this.#browser;
  }

  /** Opens the compositor's page in a window of its own and answers that page's target. */
  async open(compositor: Compositor, bounds: Partial<Rectangle>): Promise<string> {
    await this.start();
    const { browser } = this.connection;
    const targets = this.#targets as NewTargets;
    const url = `isolated-app://${this.#appId}/?window=${compositor.windowId}`;
    const { x: left, y: top, width, height } = bounds;
    // Without it the system draws a title bar of its own.
    browser.tell('Browser.grantPermissions', {
      origin: `isolated-app://${this.#appId}`,
      permissions: [
        'windowManagement',
        'clipboardReadWrite',
        'clipboardSanitizedWrite',
        'notifications',
      ],
    });
    targets.nextWindow(url).then((session) => compositor.open(session, targets));
    // The browser answers before it knows its installed sites.
    const { targetId } = await retry(
      () => browser.send('Target.createTarget', { url, newWindow: true, left, top, width, height }),
      10_000,
    );
    if (!this.#hasWindow) {
      this.#hasWindow = true;
      await this.#options.onFirstWindow(browser);
    }
    return targetId;
  }

  async openDevTools(targetId: string, onClosed: () => void): Promise<() => void> {
    const { connection } = this;
    const tools = await connection.browser.send('Target.openDevTools', { targetId });
    const session = await connection.attachTo(tools.targetId);
    session.onEnd(onClosed);
    return () => connection.browser.tell('Target.closeTarget', { targetId: tools.targetId });
  }

  async end(): Promise<void> {
    await this.#browser?.end();
    this.server.close();
    this.#site.close();
  }
}

function readAppId(file: string): string | undefined {
  if (!existsSync(file)) return undefined;
  try {
    const { appId } = JSON.parse(readFileSync(file, 'utf8'));
    return /^[a-z2-7]{56}$/.test(appId) ? appId : undefined;
  } catch {
    return undefined;
  }
}

export function assertDisplay(isUnseen: boolean): void {
  if (isUnseen || process.platform !== 'linux') return;
  if (process.env.DISPLAY || process.env.WAYLAND_DISPLAY) return;
  throw new StartFailure(
    'NO_DISPLAY',
    'There is no display to open a window on. Start from a desktop session, or run unseen with --unseen.',
  );
}
